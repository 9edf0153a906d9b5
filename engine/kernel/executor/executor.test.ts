import { beforeEach, expect, test } from 'vitest';
import { putAccount, putItem, putObservation, putRow, rowsOf } from '#engine/db/testing.ts';
import { type ActionRow, setActionState } from '#engine/db/work/actions.ts';
import { suspendGoal, upsertDesired } from '#engine/db/work/goals.ts';
import { resolveAction } from '#engine/db/work/resolution.ts';
import { actionNow, look, putAction, putChain } from '#engine/db/work/testing.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { Signal } from '../signals.ts';
import { openTestContext, type TestContext } from '../testing/context.ts';
import { executeMutationBatch } from './batch.ts';
import { executeMutation, runMutation } from './executor.ts';
import { classifySendFailure, MalformedResponse, TransportFailure } from './send-failures.ts';

let context: TestContext;
let signals: Signal[];

beforeEach(() => {
  context = openTestContext();
  signals = [];
  context.signals.subscribe((signal) => signals.push(signal));
  for (const accountId of ['anna', 'ben']) putAccount(context.database, accountId);
});

const submitted: MutationAnswer = { kind: 'SUBMITTED', evidence: 'accepted', raw: { status: 200 } };
const timedOut = () => Promise.reject(new DOMException('The request timed out', 'TimeoutError'));

/** The wish to list an item, as a goal's action. */
function wantListed(localId = 'ak', accountId = 'anna'): ActionRow {
  putItem(context.database, accountId, localId);
  return context.database.createDesiredAction({
    accountId,
    targetKind: 'sell-listing',
    targetId: localId,
    intent: 'LISTED_AT',
    params: { priceReceiveCents: 100 },
    commandId: null,
    now: context.now(),
    actionKind: 'CREATE_SELL_LISTING',
    resourceKey: `item:${localId}`,
  });
}

const stored = (action: ActionRow) => actionNow(context.database, action.id);
const attempts = () => rowsOf(context.database, 'SELECT outcome, response_ref FROM attempt');

test('after five sends that timed out the account rests, and another still sends', async () => {
  for (const localId of ['a', 'b', 'c', 'd', 'e']) {
    const listing = wantListed(localId);
    const sending = runMutation(context, listing, timedOut);
    await context.clock.forward(2000);
    expect(await sending).toMatchObject({ kind: 'AMBIGUOUS', cause: 'timeout' });
    expect(stored(listing)).toMatchObject({ state: 'AWAITING_OBSERVATION', error: null });
  }
  const said = { outcome: 'AMBIGUOUS', response_ref: '"The request timed out"' };
  expect(attempts()).toEqual(new Array(5).fill(said));

  const sixth = wantListed('f');
  await expect(runMutation(context, sixth, timedOut)).rejects.toThrow(
    'Circuit open for CREATE_SELL_LISTING on anna',
  );
  expect(attempts()).toHaveLength(5);
  expect(stored(sixth)).toEqual(sixth);

  expect(await runMutation(context, wantListed('g', 'ben'), async () => submitted)).toBe(submitted);
  await context.clock.forward(30_000);
  expect(await runMutation(context, sixth, async () => submitted)).toBe(submitted);
});

test('a refusal ends the action, keeps the wait it named, and tells that the venue is there', async () => {
  const listing = wantListed();
  const refusal: MutationAnswer = {
    kind: 'DEFINITIVELY_REJECTED',
    reason: 'Too many listings',
    retryAfterMs: 60_000,
    raw: { status: 429, headers: { cookie: 'sessionid=1' } },
  };
  await runMutation(context, listing, async () => refusal);
  expect(stored(listing)).toMatchObject({ state: 'FAILED', error: 'Too many listings' });
  expect(rowsOf(context.database, 'SELECT retry_after, response_ref FROM attempt')).toEqual([
    { retry_after: '2026-03-02T12:01:00.000Z', response_ref: '{"status":429}' },
  ]);
  expect(signals).toEqual([
    {
      kind: 'mutation-settled',
      accountId: 'anna',
      actionKind: 'CREATE_SELL_LISTING',
      outcome: 'DEFINITIVELY_REJECTED',
      targetId: 'ak',
    },
  ]);
});

test('what opens the account is stored neither with a refusal nor with a failure', async () => {
  const said = 'POST /sellitem?access_token=s3cret failed';
  await runMutation(context, wantListed('a'), async () => ({
    kind: 'DEFINITIVELY_REJECTED',
    reason: said,
    raw: { said },
  }));
  await runMutation(context, wantListed('b'), () => Promise.reject(new Error(said)));
  const written = JSON.stringify([
    attempts(),
    rowsOf(context.database, 'SELECT error FROM action'),
  ]);
  expect(written.match(/sellitem/g)).toHaveLength(3);
  expect(written).not.toContain('s3cret');
});

test('nothing else runs between the last check and the send', async () => {
  const order: string[] = [];
  const listing = wantListed();
  const validate = () => queueMicrotask(() => order.push('somebody else'));
  const send = async () => {
    order.push(`sent while ${stored(listing).state}`);
    return submitted;
  };
  await runMutation(context, listing, send, { validate });
  expect(order).toEqual(['sent while RUNNING', 'somebody else']);
});

test.each<[string, (listing: ActionRow) => void, string]>([
  [
    'was replaced',
    () => {
      upsertDesired(context.database, {
        accountId: 'anna',
        targetKind: 'sell-listing',
        targetId: 'ak',
        intent: 'NONE',
        params: {},
        commandId: null,
        now: context.now(),
      });
    },
    'Action is no longer current and READY',
  ],
  [
    'was suspended and made ready again',
    (listing) => {
      suspendGoal(context.database, 'anna', listing.desired_id ?? '', 'Look first', context.now());
      setActionState(context.database, listing.id, 'READY', context.now());
    },
    'Goal suspended: Look first',
  ],
  [
    'has just expired',
    () => {
      context.database.raw.exec("UPDATE desired_state SET expires_at = '2026-03-02T12:00:02.000Z'");
    },
    'Goal expired; review before resuming',
  ],
  [
    'lost its item to another listing',
    () => putOrder(),
    'Steam sell order no walk has explained yet',
  ],
  [
    'lost its item to an offer',
    () => putOffer('ACTIVE'),
    'in trade offer 77; cancel the offer on Steam first',
  ],
])('while it waits for its turn, an action %s', async (_case, change, refusal) => {
  // Three sends at once empty the budget, so the fourth waits two seconds.
  for (const localId of ['a', 'b', 'c']) {
    await runMutation(context, wantListed(localId), async () => submitted);
  }
  const listing = wantListed();
  let sent = false;
  const sending = runMutation(context, listing, async () => {
    sent = true;
    return submitted;
  });
  change(listing);
  const refused = expect(sending).rejects.toThrow(refusal);
  await context.clock.forward(2000);
  await refused;
  expect(sent).toBe(false);
  expect(attempts()).toHaveLength(3);
});

function putOrder(): void {
  putRow(context.database, 'venue_order', {
    account_id: 'anna',
    order_id: 'L1',
    venue: 'steam',
    side: 'SELL',
    local_id: 'ak',
    state: 'OPEN',
    opened_at: context.now(),
  });
}

function putOffer(status: string): void {
  const seen = putObservation(context.database, 'anna', 'steam-trade-offers');
  putRow(context.database, 'trade_offer', {
    account_id: 'anna',
    offer_id: '77',
    counterparty_steam_id64: '1',
    direction: 'SENT',
    state_code: 2,
    status,
    created_at: context.now(),
    updated_at: context.now(),
    first_seen_obs: seen,
    last_seen_obs: seen,
  });
  putRow(context.database, 'trade_line', {
    account_id: 'anna',
    line_key: '77:GIVE:0',
    offer_id: '77',
    side: 'GIVE',
    app_id: 730,
    context_id: '2',
    asset_id: 'asset:ak',
    class_id: '1',
    instance_id: '0',
    quantity: 1,
    observation_id: seen,
  });
}

test.each([
  ['ACTIVE', [], 'in trade offer 77; cancel the offer on Steam first'],
  ['ACTIVE', ['trade-pledged'], null],
  ['COUNTERED', [], null],
])('an item in an offer %s, with the consent %o', async (status, consent, refusal) => {
  putItem(context.database, 'anna', 'ak');
  putOffer(status);
  const hop = putChain(context.database, 'c1', 'ak', ['STORE'])[0];
  const move = putAction(context.database, hop, 'STORE_IN_CASKET', { params: { consent } });
  const sending = runMutation(context, move, async () => submitted);
  if (refusal === null) await sending;
  else await expect(sending).rejects.toThrow(refusal);
});

test('an answer is kept even when its owner cannot use it', async () => {
  const listing = wantListed();
  const answer = await runMutation(context, listing, async () => submitted, {
    record: () => {
      setActionState(context.database, listing.id, 'DONE', context.now());
      throw new Error('No wallet');
    },
  });
  expect(answer).toBe(submitted);
  expect(stored(listing).state).toBe('AWAITING_OBSERVATION');
  expect(rowsOf(context.database, 'SELECT kind, payload_json FROM event')).toEqual([
    {
      kind: 'answer-record-error',
      payload_json: JSON.stringify({
        actionId: listing.id,
        actionKind: 'CREATE_SELL_LISTING',
        message: 'No wallet',
      }),
    },
  ]);
  expect(signals).toHaveLength(1);
});

test('an answer that can not be written just now is kept until it can', async () => {
  const { database, clock } = context;
  const [alone, batched] = [wantListed('a'), wantListed('b')];
  const full = (answer: MutationAnswer) => async () => {
    database.raw.pragma('query_only = ON');
    return answer;
  };
  const refusal: MutationAnswer = { kind: 'DEFINITIVELY_REJECTED', reason: 'No', raw: null };
  const sent = runMutation(context, alone, full(submitted), { record: () => {} });
  await clock.forward(60_000);
  expect([stored(alone).state, signals]).toEqual(['RUNNING', []]);
  database.raw.pragma('query_only = OFF');
  await clock.forward(1000);
  expect([await sent, stored(alone).state]).toEqual([submitted, 'AWAITING_OBSERVATION']);

  const batch = executeMutationBatch(context, [{ action: batched }], async () => {
    await full(refusal)();
    return new Map([[batched.id, refusal]]);
  });
  await clock.forward(60_000);
  expect([stored(batched).state, signals.length]).toEqual(['RUNNING', 1]);
  database.raw.pragma('query_only = OFF');
  await clock.forward(1000);
  expect((await batch).get(batched.id)).toBe(refusal);
  expect(stored(batched)).toMatchObject({ state: 'FAILED', error: 'No' });
});

test('a change that a walk shows before its answer stays proven', async () => {
  const listing = wantListed();
  let arrive = (_answer: MutationAnswer) => {};
  const { answer } = await executeMutation(
    context,
    listing,
    () =>
      new Promise((resolve) => {
        arrive = resolve;
      }),
  );
  expect(stored(listing).state).toBe('RUNNING');
  resolveAction(context.database, listing, look(context.database), true, context.now());
  arrive(submitted);
  await answer;
  expect(stored(listing).state).toBe('DONE');
});

test('a batch keeps out what is no longer wanted, and doubts what the answer does not name', async () => {
  const hops = ['t1', 't2', 't3', 't4'].map((id) => {
    const hop = putChain(context.database, id, null, ['CSFLOAT_ACCEPT'])[0];
    return putAction(context.database, hop, 'CSFLOAT_ACCEPT');
  });
  const [first, second, third, fourth] = hops as [ActionRow, ActionRow, ActionRow, ActionRow];
  setActionState(context.database, third.id, 'FAILED', context.now());
  const refuse = () => {
    throw new Error('The sale was cancelled');
  };
  const results = await executeMutationBatch(
    context,
    [first, second, third, fourth].map((action) => ({
      action,
      ...(action === fourth && { validate: refuse }),
    })),
    async (actions) => {
      expect(actions.map((action) => action.id)).toEqual([first.id, second.id]);
      return new Map([[first.id, submitted]]);
    },
  );
  expect(results.get(first.id)).toBe(submitted);
  expect(results.get(second.id)).toMatchObject({ kind: 'AMBIGUOUS', cause: 'unclassified' });
  expect(results.get(third.id)).toEqual(new Error('Action is no longer current and READY'));
  expect(results.get(fourth.id)).toEqual(new Error('The sale was cancelled'));
  expect(stored(second).state).toBe('AWAITING_OBSERVATION');
  expect(signals).toHaveLength(2);

  const other = { action: wantListed() };
  await expect(
    executeMutationBatch(context, [{ action: fourth }, other], async () => new Map()),
  ).rejects.toThrow('A batch is one account and one action kind');
  const last = await executeMutationBatch(context, [{ action: fourth }], timedOut);
  expect(last.get(fourth.id)).toMatchObject({ kind: 'AMBIGUOUS', cause: 'timeout' });
});

const coded = (code: string) => Object.assign(new Error('failed'), { code });

test.each([
  [new DOMException('late', 'TimeoutError'), 'timeout'],
  [new DOMException('given up', 'AbortError'), 'timeout'],
  [coded('ECONNRESET'), 'transport'],
  [new TypeError('fetch failed', { cause: coded('UND_ERR_HEADERS_TIMEOUT') }), 'timeout'],
  [new TypeError('fetch failed', { cause: coded('ENOTFOUND') }), 'transport'],
  [new SyntaxError('Unexpected token <'), 'malformed'],
  [new MalformedResponse('no data', '<html>'), 'malformed'],
  [new TransportFailure('slow', 'timeout'), 'timeout'],
  [new Error('what'), 'unclassified'],
  ['what', 'unclassified'],
])('%s leaves the venue in doubt: %s', (error, cause) => {
  expect(classifySendFailure(error)).toBe(cause);
});
