/*
 * Sends commands through the engine's router and checks the answers as well as which services were
 * called, and in what order. The engine and its in-memory database are real, while the named
 * services are replaced by proxies that write to calls and answer from answers. Both are made anew
 * before each test, so a test sets its answers, asks, and then reads the log. What the record
 * answers comes from the real database, which is why some tests put rows there first.
 */
import { beforeEach, expect, test } from 'vitest';
import { TradingDatabase } from '#engine/db/database.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { putAccount, putItem, putObservation, putRow } from '#engine/db/testing.ts';
import { adoptCommand } from '#engine/db/work/commands.ts';
import { putAction, putChain, sendAction } from '#engine/db/work/testing.ts';
import { encodePageCursor } from '#engine/read/queries/cursor.ts';
import { AlreadyListening } from '#engine/steam/holdings/inventory.ts';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { runtimeCommandTypes } from '#shared/commands/vocabulary.ts';
import { sentCommandOf } from '#shared/engine-process.ts';
import { errorText } from '#shared/errors.ts';
import { TradingEngine } from '../engine.ts';
import type { EnginePorts } from '../ports.ts';
import { ManualClock } from '../testing/clock.ts';
import { engineCommandRouter } from './router.ts';

let clock: ManualClock;
let engine: TradingEngine;
/** Every call of a service, in order: its name and the texts it was given. */
let calls: string[];
/** What services answer, by the call's name; a function gets the call's arguments. */
let answers: Record<string, unknown>;

beforeEach(() => {
  clock = new ManualClock();
  // Only anna has a stored sign-in, which the list of accounts shows as hasSession. Nobody counts
  // as signed out.
  const auth = {
    hasStoredCredential: async (id: string) => id === 'anna',
    isSignedOut: () => false,
  };
  const gc = { connectionStatus: () => ({ state: 'DISCONNECTED' }) };
  // Three ports are there and the cast hides that the others are not, so a command that uses
  // another port fails on undefined.
  const ports = { clock, auth, gc } as unknown as EnginePorts;
  engine = new TradingEngine(new TradingDatabase(':memory:', clock.text), ports, () => {});
  calls = [];
  // What a test gets unless it says otherwise: reads succeed, only anna is kept current, no
  // account is the one shown, CSFloat is not connected and Steam is signed in. A call without an
  // entry here answers undefined.
  answers = {
    'reads.need': { kind: 'observed', observation: { id: 7, complete: 1 } },
    'reads.keptCurrent': ['anna'],
    'reads.refreshStatus': { tier: 'BACKGROUND' },
    'csfloatAccount.status': { status: 'NOT_CONNECTED' },
    'sessions.connection': { steam: { kind: 'authenticated' } },
  };
  const names = [
    'reads',
    'sessions',
    'inventoryService',
    'storageService',
    'marketService',
    'buyOrderService',
    'commands',
    'transfers',
    'inGameStore',
    'csfloatAccount',
    'csfloatSelling',
    'csfloatBuying',
    'csfloatDelivery',
    'convergenceService',
  ];
  // The services are swapped on the finished engine. Since ask makes a router for each command, it
  // also meets a service that a test swaps in later.
  for (const name of names) Object.assign(engine.services, { [name]: service(name) });
  putAccount(engine.context.database, 'anna');
  putAccount(engine.context.database, 'bert');
});

/**
 * Any property read gives a function that logs its call, so no method has to be listed. That holds
 * for then as well: awaiting such a proxy would take it for a promise, and without an answer for
 * that call it would never settle.
 */
function service(name: string): object {
  return new Proxy(
    {},
    {
      get:
        (_target, operation: string) =>
        (...args: unknown[]) => {
          const call = `${name}.${operation}`;
          // One line for each call, such as 'reads.need anna gc-storage-units'. An undefined
          // argument joins as an empty text and leaves a space at the end.
          calls.push([call, ...args.map(worded)].join(' '));
          // Looked up at the time of the call, so a test can change an answer between two calls or
          // from within one.
          const answer = answers[call];
          return typeof answer === 'function' ? answer(...args) : answer;
        },
    },
  );
}

/**
 * A text stands as it is, and an object with a ref is shortened to the surface it names. Anything
 * else becomes JSON, where the order of keys shows, so expected lines must have the same order.
 */
function worded(argument: unknown): string {
  if (typeof argument === 'string') return argument;
  const surface = (argument as { ref?: { surface: string } } | undefined)?.ref?.surface;
  return surface ?? JSON.stringify(argument);
}

/**
 * Each call makes a router of its own. A test in which requests must know of one another makes one
 * router and shares it.
 */
const ask = (command: { type: string; [field: string]: unknown }) =>
  engineCommandRouter(engine)(sentCommandOf(command));

const uuid = '00000000-0000-4000-8000-000000000001';
/**
 * The calls that bring up a game session, in their order. Tests spread them in front of what a
 * command does after it.
 */
const gcSession = [
  'inventoryService.connectGc anna',
  'convergenceService.start anna',
  'inventoryService.startEventLoop anna',
];

// Every plain object inherits something called constructor, so a bare lookup in a table of
// handlers would find a function for it.
test('a command that nobody answers is refused by its name', async () => {
  await expect(ask({ type: 'constructor' })).rejects.toThrow(
    'The Engine Runtime has no handler for "constructor"',
  );
});

test('with every service there, no command is left unanswered', async () => {
  const unanswered: string[] = [];
  for (const type of runtimeCommandTypes) {
    // The commands come without any fields, so they may well fail for other reasons. Only the
    // refusal for want of a handler counts, and a success is worded as an empty text.
    const said = await ask({ type }).then(() => '', errorText);
    if (said.includes('has no handler')) unanswered.push(type);
  }
  expect(unanswered).toEqual([]);
});

test('accounts come with their picture, whatever the letters of its name', async () => {
  // Forty capital letters, where the reference is expected in small ones.
  const hash = 'AB'.repeat(20);
  engine.context.database.raw
    .prepare(`UPDATE account SET avatar_hash = ? WHERE id = 'anna'`)
    .run(hash);
  expect(await ask({ type: 'accounts.list' })).toMatchObject([
    { id: 'anna', hasSession: true, avatarRef: `avatar:${hash.toLowerCase()}` },
    { id: 'bert', hasSession: false, avatarRef: null },
  ]);
});

test.each(['inventory.page', 'inventory.groups'])(
  'a page of %s tells the state of each account as the portfolio does, and nothing else does',
  async (type) => {
    // Moves the revision of bert's items away from anna's. With equal revisions, an answer that
    // gave them in the wrong order would pass unseen.
    touch(engine.context.database, 'bert', 'item');
    const accountIds = ['bert', 'anna'];
    const held = (await ask({ type: 'portfolio.read', accountIds })) as AccountHoldings[];
    const [bert, anna] = held.map(({ itemsRevision }) => itemsRevision);
    expect(bert).not.toBe(anna);
    expect(await ask({ type, accountIds })).toMatchObject({ itemsRevisions: [bert, anna] });

    // The cursor is bound to another question, so the page is stale. The exact comparison below
    // also proves that a stale answer carries no itemsRevisions.
    const cursor = encodePageCursor({ binding: 'another question', after: ['', ''] });
    const stale = { kind: 'stale-page', reason: expect.any(String) };
    expect(await ask({ type, accountIds, cursor })).toEqual(stale);
  },
);

// The last row shows that chips need only be present: an empty list is refused as well.
test.each([
  ['inventory.page', { sort: 'name' }, 'sorted by name'],
  ['inventory.page', { sort: 'price' }, 'sorted by price'],
  ['inventory.groups', { filter: { search: 'knife' } }, 'with a name in it'],
  ['selection.matching', { filter: { category: 'rifle' } }, 'with a name in it'],
  ['listings.summary', { filter: { chips: [] } }, 'with chips in it'],
])('%s refuses what only the shell can resolve', async (type, request, refusal) => {
  await expect(ask({ type, accountIds: ['anna'], ...request })).rejects.toThrow(refusal);
});

test.each([
  'inventory.page',
  'listings.page',
  'orders.page',
  'history.page',
  'trades.page',
  'trades.list',
  'ledger.page',
  'activity.page',
  'transfers.page',
])('%s of an account without any is an empty page', async (type) => {
  expect(await ask({ type, accountIds: ['anna'] })).toMatchObject({
    kind: 'page',
    rows: [],
    hasNext: false,
  });
});

test.each([
  ['inventory.read', []],
  ['storage.read', []],
  ['orders.read', []],
  ['plan.read', []],
  ['conflicts.read', []],
  ['goals.preview', []],
  ['market.read', { listings: [], buyOrders: [], wallet: null }],
  ['facts.since', { rows: [], cursor: null, more: false }],
  ['history.coverage', [{ observedAt: null }, { observedAt: null }]],
  ['work.open', { rows: [] }],
  ['waiting.open', { kind: 'page', rows: [] }],
  ['listings.summary', { money: [], states: [] }],
  ['buyOrders.read', { kind: 'book', rows: [], total: 0 }],
  ['portfolio.read', [{ accountId: 'anna', wallet: null }]],
  ['trades.summary', { counts: [] }],
  ['command.membersPage', { kind: 'page', rows: [] }],
])('%s answers for an account that has nothing yet', async (type, answer) => {
  // One request holds the fields that the whole table needs, so a row names only its type and the
  // part of the answer that matters.
  const request = { accountId: 'anna', accountIds: ['anna'], after: null, commandId: uuid };
  expect(await ask({ type, ...request })).toMatchObject(answer);
});

test('a rename looks at the names before and after it, over a connected game', async () => {
  answers['storageService.queueRename'] = { id: 'rename' };
  answers['storageService.execute'] = { kind: 'SUBMITTED' };
  // An event loop that listens already must not fail the command: the session counts as there, and
  // the rename goes on to its first read.
  answers['inventoryService.startEventLoop'] = () => {
    throw new AlreadyListening();
  };
  await ask({ type: 'storage.rename', accountId: 'anna', casketId: '5', name: 'Knives' });
  expect(calls).toEqual(
    [
      ...gcSession,
      'reads.need anna gc-storage-units',
      'storageService.queueRename anna 5 Knives',
      'storageService.execute rename',
      'reads.need anna gc-storage-units',
    ].map((call) => call.trim()),
  );
});

test('a game that cannot be reached fails the command before anything is read', async () => {
  answers['inventoryService.connectGc'] = () => {
    throw new Error('GC is not connected for anna');
  };
  await expect(ask({ type: 'inventory.sync', accountId: 'anna' })).rejects.toThrow('not connected');
  // A single line in the log: neither the converging nor a read followed the failed connection.
  expect(calls).toEqual(['inventoryService.connectGc anna']);
});

test('a refused read is an answer that says why', async () => {
  answers['reads.need'] = { kind: 'refused', reason: 'breaker', detail: 'until noon' };
  expect(await ask({ type: 'market.sync', accountId: 'anna' })).toEqual({
    observationId: null,
    complete: false,
    pagesWalked: 0,
    totalExpected: null,
    error:
      'Not read: this surface failed repeatedly and is resting before it is asked again (until noon)',
  });
  // The same refusal gives null here, because this command answers through observe and not with a
  // worded outcome.
  expect(await ask({ type: 'wallet.sync', accountId: 'anna' })).toBeNull();
});

test('only accounts that are kept current are read now', async () => {
  answers['reads.refreshNow'] = ['steam-market'];
  // Bert is asked for first but is not among the accounts kept current, so the answer has no key
  // for him at all.
  expect(await ask({ type: 'refresh.now', accountIds: ['bert', 'anna'] })).toEqual({
    anna: ['steam-market'],
  });
});

test('an account that signs out while another is read is not read after it', async () => {
  answers['reads.keptCurrent'] = ['anna', 'bert'];
  // Reading anna takes bert off the list of kept accounts. The round began with both, so he is
  // left out only if that list is asked for again at his turn.
  answers['reads.refreshNow'] = () => {
    answers['reads.keptCurrent'] = ['anna'];
    return [];
  };
  expect(await ask({ type: 'refresh.resume' })).toEqual({ anna: [] });
});

test('after a sleep the account that its trader has turned to is read next, then who delivers', async () => {
  const { database } = engine.context;
  const accountIds = ['anna', 'bert', 'cleo', 'dora'];
  for (const id of accountIds.slice(2)) putAccount(database, id);
  // A queued trade with dora as its seller makes her the one who delivers.
  putRow(database, 'csfloat_trade', {
    account_id: 'dora',
    trade_id: '40',
    listing_id: '1',
    asset_id: '2',
    state_word: 'queued',
    seller_steam_id: database.account('dora')?.steam_id64 ?? null,
    data_json: '{}',
    observation_id: putObservation(database, 'dora', 'csfloat-trades'),
  });
  // No account is shown at first, so dora is read first for her delivery. Her read turns the
  // trader to cleo, who therefore comes next, and anna and bert follow in the order of the list.
  let shown = 'none';
  answers['reads.keptCurrent'] = accountIds;
  answers['reads.refreshStatus'] = (id: string) => ({ tier: id === shown ? 'ACTIVE' : '' });
  answers['reads.refreshNow'] = () => {
    shown = 'cleo';
    return [];
  };
  await ask({ type: 'refresh.resume' });
  const read = calls.filter((call) => call.startsWith('reads.refreshNow'));
  expect(read.map((call) => call.split(' ')[1])).toEqual(['dora', 'cleo', 'anna', 'bert']);
});

test.each([
  ['both', null, { STEAM: true, CSFLOAT: false }],
  ['only Steam', 'STEAM', { STEAM: true }],
])('buy orders of %s are read where the account is connected', async (_which, venue, done) => {
  // A read refused as incomplete still counts as done, hence STEAM is true. CSFLOAT is false since
  // the account is not connected there, and it is absent when only Steam was asked for.
  answers['reads.need'] = { kind: 'refused', reason: 'incomplete' };
  const command = { type: 'buyOrders.refresh', accountIds: ['anna'], venue };
  expect(await ask(command)).toEqual({ anna: done });
});

const submit = {
  type: 'command.submit',
  commandId: uuid,
  members: [{ accountId: 'anna', localId: uuid }],
};

test.each([
  ['LIST', ['reads.ensureFresh anna ["csfloat-stall","csfloat-trades"] person']],
  ['STORE', []],
])('a %s command looks at CSFloat first only when it lists', async (kind, reads) => {
  answers['csfloatAccount.status'] = { status: 'CONNECTED' };
  answers['commands.prepare'] = { state: 'ADMITTED' };
  await ask({ ...submit, kind, consent: [], force: false });
  // The key order matters, as the log holds this as JSON. The consent and force that were sent
  // along do not appear in what prepare is given.
  const request = { commandId: uuid, members: submit.members, kind };
  expect(calls.filter((call) => !call.startsWith('csfloatAccount'))).toEqual([
    ...reads,
    `commands.prepare ${JSON.stringify(request)}`,
  ]);
});

test('a command that was not admitted fails with its reason', async () => {
  answers['commands.prepare'] = { state: 'REJECTED', reject_reason: 'The item is listed.' };
  await expect(ask({ ...submit, kind: 'STORE' })).rejects.toThrow('The item is listed.');
});

test('what became of a request is told only once it was judged', async () => {
  // Collects what settles each pending read, so the test decides when a request may go on. Entry 0
  // belongs to the first request and entry 1 to the second.
  const seeWallet: ((read: object) => void)[] = [];
  answers['reads.need'] = () => new Promise((resolve) => seeWallet.push(resolve));
  answers['commands.prepare'] = { state: 'ADMITTED' };
  // Shared by both submits and the later read, which have to wait for one another.
  const route = engineCommandRouter(engine);
  const members = [{ accountId: 'anna', localId: uuid, priceReceiveCents: 500 }];
  const send = () => route(sentCommandOf({ ...submit, kind: 'REPRICE', members }));
  const sent = [send(), send()];
  // A turn of the timer lets the promises run on, so that both requests have reached their read
  // before the second is let go.
  await new Promise((done) => setTimeout(done));
  seeWallet[1]?.({ kind: 'refused' });
  await sent[1];
  // The second request is finished and the first still waits. Asking for the command now must add
  // nothing to this copy of the log, until the first is let go as well.
  const known = [...calls];
  const read = route(sentCommandOf({ type: 'command.read', commandId: uuid }));
  await new Promise((done) => setTimeout(done));
  expect(calls).toEqual(known);
  seeWallet[0]?.({ kind: 'refused' });
  await Promise.all([...sent, read]);
  expect(calls.at(-1)).toBe(`commands.commandProgress ${uuid}`);
});

test('a cancel that was sent before is not sent again', async () => {
  const { database } = engine.context;
  // A real chain and action are needed, since the handler looks for earlier attempts in the
  // database and not through a service.
  const [hop] = putChain(database, 'cancel', null, ['BUY_ORDER_CANCEL']);
  const action = putAction(database, hop, 'CANCEL_BUY_ORDER');
  // The handler reads cancels as a property, for which the usual proxy would give a function. A
  // plain object with a proxy inside lets its methods be logged.
  Object.assign(engine.services, { buyOrderService: { cancels: service('cancels') } });
  answers['cancels.queue'] = action;
  answers['cancels.send'] = { kind: 'SUBMITTED', evidence: 'sent', raw: null };
  const cancel = { type: 'buyOrder.cancel', accountId: 'anna', buyOrderId: '12', commandId: uuid };
  expect(await ask(cancel)).toMatchObject({ evidence: 'sent' });
  // The send above went to a proxy and left no attempt in the database. This records one, so the
  // second cancel, which gets the same action from the queue, is answered as a replay.
  sendAction(database, action);
  expect(await ask(cancel)).toMatchObject({
    kind: 'SUBMITTED',
    evidence: 'replay-of-an-admitted-command',
  });
  expect(calls.filter((call) => call.startsWith('cancels.send'))).toHaveLength(1);
});

test('a purchase line that names no item buys nothing', async () => {
  const line = { entryKey: 'case', quantity: 1, unitPriceCents: 250 };
  const buy = { type: 'store.buy', commandId: uuid, accountId: 'anna', lines: [line] };
  await expect(ask(buy)).rejects.toThrow('No def index was resolved for store entry case');
  // The log ends with the freshening: the game session was up and the wallet was asked for, but no
  // call to buy followed.
  expect(calls).toEqual([
    ...gcSession,
    'reads.ensureFresh anna ["steam-wallet","steam-market"] person',
  ]);
});

test.each([
  [true, gcSession],
  [false, []],
])(
  'CSFloat is refreshed with the game only to see what may be listed',
  async (eligibility, first) => {
    // The flag decides only whether the game session is brought up. Both refreshes follow either
    // way, selling before buying.
    await ask({ type: 'csfloat.refresh', accountId: 'anna', eligibility });
    expect(calls).toEqual([
      ...first,
      `csfloatSelling.refresh anna ${eligibility}`,
      'csfloatBuying.refresh anna',
    ]);
  },
);

test('of several sales, one that is not current is refused and the others are delivered', async () => {
  // Fails for one sale alone, so the test shows that the error ends up in that sale's entry and
  // does not stop the sales after it.
  answers['csfloatDelivery.queue'] = (_account: string, id: string, tradeId: string) => {
    if (tradeId === 'old') throw new Error('Refresh this seller trade first');
    return { id };
  };
  // Names a as accepted already. Sale b was never queued, so c is the only one left to advance.
  answers['csfloatDelivery.acceptQueued'] = new Set(['a']);
  const deliveries = [
    { commandId: 'a', tradeId: '1' },
    { commandId: 'b', tradeId: 'old' },
    { commandId: 'c', tradeId: '3' },
  ];
  expect(await ask({ type: 'csfloat.deliverMany', accountId: 'anna', deliveries })).toEqual({
    queued: ['a', 'c'],
    refused: [{ tradeId: 'old', reason: 'Refresh this seller trade first' }],
  });
  expect(calls.filter((call) => call.includes('advance'))).toEqual(['csfloatDelivery.advance c']);
});

test('whether an item may be listed twice is told by the engine, which alone keeps it', async () => {
  // Given to the router as the way to ask the record. It always rejects, so an overview that
  // arrives cannot have come from there.
  const ofRecordAlone = () => Promise.reject(new Error('The record does not know.'));
  const route = engineCommandRouter(engine, ofRecordAlone);
  const turnOff = { type: 'csfloat.protection', enabled: false };
  await route(sentCommandOf(turnOff));
  const overview = { type: 'csfloat.overview', accountId: 'anna' };
  expect(await route(sentCommandOf(overview))).toMatchObject({
    policy: { preventDuplicates: false },
  });
});

test('nobody gives up the delivery of another account', async () => {
  const { database } = engine.context;
  adoptCommand(database, 'sale', 'CSFLOAT_DELIVER', clock.text());
  // The chain belongs to bert. Anna is refused before a service is called, and the same operation
  // then goes through for him.
  putChain(database, 'sale', null, ['CSFLOAT_ACCEPT'], 'bert');
  const giveUp = (accountId: string) =>
    ask({ type: 'csfloat.cannotDeliver', accountId, operationId: 'sale' });
  await expect(giveUp('anna')).rejects.toThrow('Delivery belongs to another account');
  expect(calls).toEqual([]);
  await giveUp('bert');
  expect(calls).toEqual(['csfloatDelivery.cannotDeliver sale']);
});

test('a transfer takes a frozen selection as it was seen, up to its bound', async () => {
  const { database } = engine.context;
  database.insertDraft(uuid, ['anna'], undefined, clock.text(), false);
  const add = (from: number, to: number) =>
    database.transaction(() => {
      for (let member = from; member < to; member += 1) {
        database.insertDraftMembers(uuid, [
          { accountId: 'anna', localId: `item-${member}`, quantity: 1 },
        ]);
      }
    });
  add(0, 6200);
  // Answers with the number of members it was given, so the test sees that the whole selection
  // arrived.
  answers['transfers.submit'] = ({ members }: { members: unknown[] }) => members.length;
  const transfer = (manifestRevision: number) =>
    ask({
      type: 'transfer.submit',
      commandId: uuid,
      destinationAccountId: 'bert',
      manifestToken: uuid,
      manifestRevision,
    });
  expect(await transfer(1)).toBe(6200);
  await expect(transfer(2)).rejects.toThrow('Selection token is stale');
  // Adding a member leaves the revision at 1, so this request is not stale and fails for its size
  // alone: 6200 members pass and 6201 do not.
  add(6200, 6201);
  await expect(transfer(1)).rejects.toThrow('Transfer selection exceeds the request size bound');
});

test.each(['transfer.plan', 'transfer.submit'])('%s takes items or a selection', async (type) => {
  // The selection is there, so the refusal comes from naming items beside it and not from an
  // unknown token.
  engine.context.database.insertDraft(uuid, ['anna'], undefined, clock.text(), false);
  const members = [{ accountId: 'anna', localId: uuid }];
  await expect(ask({ type, members, manifestToken: uuid, manifestRevision: 1 })).rejects.toThrow(
    'A request names either its items or a frozen selection, not both.',
  );
  expect(calls).toEqual([]);
});

test('who decides is set for all named items or for none', async () => {
  const { database } = engine.context;
  putItem(database, 'anna', 'known');
  const set = (localIds: string[]) =>
    ask({ type: 'authority.set', accountId: 'anna', localIds, authority: 'STRATEGY' });
  // The known item is named first: setting them one by one would leave a goal for it before the
  // unknown one is met. The empty list of goals below rules that out.
  await expect(set(['known', 'unknown'])).rejects.toThrow('Unknown item unknown');
  expect(database.currentGoals('anna', 'holding', 'STRATEGY')).toEqual([]);
  expect(await set(['known'])).toMatchObject([{ localId: 'known', authority: 'STRATEGY' }]);
});
