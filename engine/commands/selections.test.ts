import { beforeEach, expect, test } from 'vitest';
import { putItem } from '#engine/db/testing.ts';
import { openTestContext, type TestContext } from '#engine/kernel/testing/context.ts';
import { inventoryRows, selectUnits } from '#engine/read/queries/inventory/units.ts';
import { Selections } from './selections.ts';

let context: TestContext;
let selections: Selections;
let between: () => void;

beforeEach(() => {
  context = openTestContext();
  const { database } = context;
  for (const id of ['anna', 'ben']) database.addAccount(id, id, id, context.now());
  between = () => {};
  selections = new Selections(context, (accountIds, filter, after, limit) => {
    const rows = inventoryRows(
      database,
      selectUnits(accountIds, filter, context.now()),
      after,
      limit,
    );
    between();
    return rows;
  });
});

/** Lets the capture go on each time it gives way to others. */
async function captured(accountIds: string[], filter = {}) {
  const capture = selections.captureMatching({ accountIds, filter });
  let done = false;
  const end = () => {
    done = true;
  };
  capture.then(end, end);
  while (!done) await context.clock.forward(1);
  return capture;
}

const hold = (count: number, accountId = 'anna') => {
  for (let index = 0; index < count; index += 1) {
    putItem(context.database, accountId, `${accountId}-${index}`);
  }
};

test('everything that matches is taken, beyond what one look can read', async () => {
  hold(501);
  hold(3, 'ben');
  const status = await captured(['ben', 'anna']);
  expect(status).toMatchObject({
    revision: 1,
    state: 'COMPLETE',
    counts: { handles: 504, quantity: 504 },
  });
  expect(selections.read(status.token)).toEqual(status);
});

test('a selection never mixes two moments', async () => {
  hold(2);
  between = () => context.database.touch('anna', 'item');
  await expect(captured(['anna'])).rejects.toThrow(
    'Selection changed during capture; capture again',
  );
  const [draft] = context.database.raw.prepare('SELECT * FROM command').all() as { id: string }[];
  expect(selections.read(draft!.id).state).toBe('RELEASED');
  expect(() => selections.resolveMembers({ manifestToken: draft!.id })).toThrow(
    'Selection token is unexecutable',
  );
});

test.each([[[]], [['anna', 'anna']], [['anna', 'nobody']]])(
  'the accounts %j are no scope',
  async (accountIds) => {
    await expect(captured(accountIds)).rejects.toThrow('Invalid selection account scope');
  },
);

test('who takes a member out must have seen the latest of the selection', () => {
  hold(2);
  const member = { accountId: 'anna', localId: 'anna-0' };
  const { token, revision } = selections.capture({
    accountIds: ['anna'],
    members: [member, { accountId: 'anna', localId: 'anna-1', quantity: 4 }],
  });
  const change = { token, revision, members: [member] };
  expect(selections.exclude(change)).toMatchObject({
    revision: revision + 1,
    counts: { handles: 1, quantity: 4 },
  });
  expect(() => selections.exclude(change)).toThrow('Selection revision mismatch');
  expect(() => selections.read(crypto.randomUUID())).toThrow('Unknown selection');
});

test('a token stands for the members that the trader last saw, each with its place and price', () => {
  const { token, revision } = selections.capture({
    accountIds: ['anna', 'ben'],
    members: [
      { accountId: 'ben', localId: 'cases', quantity: 4 },
      { accountId: 'anna', localId: 'rifle', location: 'CASKET', casketId: 'from' },
    ],
  });
  const request = {
    manifestToken: token,
    manifestRevision: revision,
    destinations: { ben: 'to' },
    priceReceiveCents: 250,
  };
  expect(selections.resolveMembers(request)).toStrictEqual([
    {
      accountId: 'anna',
      localId: 'rifle',
      quantity: 1,
      sourceCasketId: 'from',
      priceReceiveCents: 250,
    },
    {
      accountId: 'ben',
      localId: 'cases',
      quantity: 4,
      destinationCasketId: 'to',
      priceReceiveCents: 250,
    },
  ]);
  selections.exclude({ token, revision, members: [{ accountId: 'ben', localId: 'cases' }] });
  expect(() => selections.resolveMembers(request)).toThrow('Selection token revision is stale');
});

const rifle = { accountId: 'anna', localId: 'rifle' };

test.each([
  ['The desk has no account carl.', ['anna'], [{ ...rifle, accountId: 'carl' }]],
  ['The desk has no account carl.', ['carl'], [rifle]],
  ['A selection can hold each item only once.', ['anna'], [rifle, rifle]],
])('a capture is refused: %s', (sentence, accountIds, members) => {
  expect(() => selections.capture({ accountIds, members })).toThrow(sentence);
});

test('items that are named beside a frozen selection are not passed over in silence', () => {
  const { token } = selections.capture({ accountIds: ['anna'], members: [rifle] });
  const members = [{ ...rifle, localId: 'knife' }];
  expect(() => selections.resolveMembers({ manifestToken: token, members })).toThrow('not both');
});
