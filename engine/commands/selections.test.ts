import { beforeEach, expect, test, vi } from 'vitest';
import { putItem, rowsOf } from '#engine/db/testing.ts';
import { openTestContext, type TestContext } from '#engine/kernel/testing/context.ts';
import { placesOfUnits, selectUnits } from '#engine/read/queries/inventory/units.ts';
import { Selections } from './selections.ts';

let context: TestContext;
let selections: Selections;

beforeEach(() => {
  context = openTestContext();
  const { database } = context;
  for (const id of ['anna', 'ben']) database.addAccount(id, id, id, context.now());
  selections = new Selections(context, (accountIds, filter) =>
    placesOfUnits(database, selectUnits(accountIds, filter, context.now())),
  );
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

test('a selection is of one moment, whatever moves while it is written', async () => {
  hold(1200);
  const { database } = context;
  const capture = selections.captureMatching({ accountIds: ['anna'], filter: {} });
  database.raw.exec("UPDATE item SET location = 'MISSING' WHERE local_id = 'anna-1'");
  putItem(database, 'anna', 'new');
  await context.clock.forward(10);
  const { counts, token } = await capture;
  expect(counts).toEqual({ handles: 1200, quantity: 1200 });
  const named = selections.resolveMembers({ manifestToken: token });
  expect(named).toContainEqual({ accountId: 'anna', localId: 'anna-1', quantity: 1 });
  expect(named).not.toContainEqual(expect.objectContaining({ localId: 'new' }));
});

test('a capture that fails or is cut short leaves nothing', async () => {
  hold(1200);
  const { database } = context;
  const written = () => rowsOf(database, 'SELECT 1 FROM command JOIN command_member').length;
  const pause = vi.spyOn(context.ports.clock, 'sleep').mockRejectedValueOnce(new Error('No room'));
  await expect(selections.captureMatching({ accountIds: ['anna'], filter: {} })).rejects.toThrow(
    'No room',
  );
  expect(written()).toBe(0);
  pause.mockReturnValue(new Promise(() => {}));
  void selections.captureMatching({ accountIds: ['anna'], filter: {} });
  expect(written()).toBe(500);
  database.recoverInterruptedActions(context.now());
  expect(written()).toBe(0);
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
