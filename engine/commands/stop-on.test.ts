/*
 * Stops one account's part of a command that spans several accounts, and checks that the others'
 * part still runs to its end. Listings, storing, CSFloat and transfers are tried in turn, some
 * with a restart after the stop. The listing tests share a bulk of 24 items that is stopped after
 * three seconds, when part of it is done and part is still queued.
 */
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { BOX, ids, inUnit, loose, openDesk } from '#sandbox/command-desk.ts';
import { connectKey } from '#sandbox/csfloat/testing.ts';
import { OFFER } from '#sandbox/steam/trades/state.ts';
import { CLEOS, COMMAND, SKIN, STORED, TransferRig } from '#sandbox/steam/trades/transfer-rig.ts';

const MINUTE = 60_000;
const annas = ids(12);
/**
 * Ben's ids start at 101, so no asset id is found on both accounts and a listing can't be credited
 * to the wrong one.
 */
const bens = ids(12, 101);
const priced = { priceReceiveCents: 500 };

/** One command lists twelve items of Anna's and twelve of Ben's, and has begun. */
async function listingForBoth() {
  const desk = await openDesk({ anna: loose(annas), ben: loose(bens) });
  const { rig, members, submit } = desk;
  const all = [...members(annas, priced), ...members(bens, priced, 'ben')];
  const commandId = await submit('LIST', all);
  // Long enough for the bulk to begin and short enough that some of Anna's items are still queued,
  // which the stop needs to have an effect.
  await rig.clock.forward(3000);
  return {
    ...desk,
    commandId,
    stopAnnas: () => rig.ask({ type: 'command.stop', commandId, accountIds: ['anna'] }),
    centsOf: (accountId: string) =>
      rig.world.market.listings(accountId).map(({ priceCents }) => priceCents),
    async told(...accountIds: string[]) {
      const { rows, tallies } = await rig.ask({ type: 'work.open', accountIds });
      return { rows, tallies };
    },
  };
}

test.each(['the desk stays open', 'the desk is started anew'])(
  'a stop on one account leaves the others their part of the command, and %s',
  async (then) => {
    const { rig, commandId, stopAnnas, centsOf, told, state } = await listingForBoth();
    // Counted before the stop, since how far the bulk has come depends on its pace. Had 4 of
    // Anna's 12 been listed, the tally would have to read 4 confirmed and 8 stopped, and the
    // market would still show 4 after ten minutes.
    const before = centsOf('anna').length;
    await stopAnnas();
    // The second run starts the engine anew right after the stop, so the stop has to hold from
    // what was stored and not from memory.
    if (then !== 'the desk stays open') {
      rig.restart();
      await rig.connect();
    }
    await rig.clock.forward(10 * MINUTE);
    expect([centsOf('anna').length, centsOf('ben').length]).toEqual([before, 12]);
    expect(state(commandId)).toBe('COMPLETE');
    const { tallies } = await told('anna');
    expect(tallies).toMatchObject([{ total: 12, confirmed: before, stopped: 12 - before }]);
    // Ben's twelve went through, so no tally stays open for him, while Anna's remains to tell what
    // was stopped.
    expect((await told('ben')).tallies).toEqual([]);
    // Nothing of it is left to stop, and the same press again reaches nobody else.
    expect((await stopAnnas()).state).toBe('COMPLETE');
  },
);

test('what was asked for after a command stays the newer wish when a part of that is stopped', async () => {
  const { rig, submit, stopAnnas, centsOf, told } = await listingForBoth();
  // Items still queued are chosen, because the new price then competes with a member of the older
  // command that has not run yet.
  const queued = (await told('anna')).rows.filter(({ memberState }) => memberState === 'QUEUED');
  const corrected = queued.slice(0, 3).map(({ localId }) => localId ?? '');
  const priceReceiveCents = 900;
  await submit(
    'LIST',
    corrected.map((localId) => ({ accountId: 'anna', localId, priceReceiveCents })),
  );
  // The stop names the older command. The three corrected items belong to the same account but to
  // a newer command, so they must still be listed at 900.
  await stopAnnas();
  await rig.clock.forward(10 * MINUTE);
  expect(centsOf('anna').filter((cents) => cents === 900)).toHaveLength(3);
});

test('what was refused is told under the number it was sent with, also after a stop on its account', async () => {
  const { rig, members, submit, localId, listElsewhere } = await openDesk({
    anna: loose(annas),
    ben: loose(bens),
  });
  // Item 3 is already listed elsewhere, so it is refused while the other 23 members are taken on.
  // After the stop it must still be the one entry under refused, without Anna's stopped items
  // beside it.
  await listElsewhere(['3']);
  const all = [...members(annas, priced), ...members(bens, priced, 'ben')];
  const commandId = await submit('LIST', all, { oneByOne: true });
  await rig.ask({ type: 'command.stop', commandId, accountIds: ['anna'] });
  const { refused } = await rig.ask({ type: 'command.read', commandId });
  expect(refused).toMatchObject([{ accountId: 'anna', localId: localId('3') }]);
});

test('a stop that comes while a long command is still being written ends all of its account', async () => {
  const many = [ids(200), ids(200, 1001)] as const;
  const desk = await openDesk({ anna: loose(many[0]), ben: loose(many[1]) });
  const { rig, members, within } = desk;
  const into = { destinationCasketId: BOX };
  const all = [...members(many[0], into), ...members(many[1], into, 'ben')];
  const commandId = randomUUID();
  // Not awaited, as the stop has to arrive while the 400 members are still being written.
  void rig.send({ type: 'command.submit', commandId, kind: 'STORE', members: all });
  // Yields without moving the clock until the command's row exists; the check that follows makes
  // sure that the writing is not over yet.
  while (!rig.database.command(commandId)) await Promise.resolve();
  expect(rig.database.command(commandId)?.preparing).toBe(1);
  await rig.ask({ type: 'command.stop', commandId, accountIds: ['ben'] });
  await rig.clock.forward(3 * MINUTE);
  // Ben's members that are written after the stop must end too, or some of his 200 items would
  // reach the unit.
  expect([within(BOX).length, within(BOX, 'ben').length]).toEqual([200, 0]);
});

test('what CSFloat had listed before a bulk was stopped stays in sight', async () => {
  const { rig, members } = await openDesk({ anna: loose(annas), ben: loose(bens) });
  for (const accountId of rig.accountIds) await connectKey(rig, accountId);
  await rig.ask({ type: 'refresh.now', accountIds: rig.accountIds });
  const commandId = randomUUID();
  const bulk = [...members(annas), ...members(bens, {}, 'ben')];
  const priceCents = 90;
  await rig.ask({
    type: 'csfloat.list',
    commandId,
    members: bulk.map((member) => ({ ...member, priceCents })),
  });
  // One is on its way, which is taken back.
  await rig.clock.forward(500);
  await rig.ask({ type: 'command.stop', commandId, accountIds: ['anna'] });
  await rig.clock.forward(10 * MINUTE);
  // Counts the open orders in the table itself, so the result does not depend on how a view
  // presents a stopped command. The pluck makes the query return the bare number instead of a row.
  const listed = (accountId: string) =>
    rig.database.raw
      .prepare(`SELECT COUNT(*) FROM venue_order
        WHERE venue = 'csfloat' AND state = 'OPEN' AND account_id = ?`)
      .pluck()
      .get(accountId);
  expect([listed('anna'), listed('ben')]).toEqual([1, 12]);
  const { tallies } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
  expect(tallies).toMatchObject([{ total: 12, confirmed: 1, stopped: 11 }]);
});

test('a stop on one sending account of a transfer leaves its other items in storage', async () => {
  const { rig, members, within } = await openDesk({
    anna: inUnit(BOX, ids(30)),
    ben: inUnit(BOX, ids(30, 101)),
    cleo: [],
  });
  const destinationAccountId = 'cleo';
  await rig.ask({ type: 'transfer.refresh', destinationAccountId, accountIds: ['anna', 'ben'] });
  const commandId = randomUUID();
  const all = [...members(ids(30)), ...members(ids(30, 101), {}, 'ben')];
  await rig.ask({ type: 'transfer.submit', commandId, destinationAccountId, members: all });
  await rig.clock.forward(1000);
  await rig.ask({ type: 'command.stop', commandId, accountIds: ['anna'] });
  await rig.clock.forward(2 * MINUTE);
  // Some of Anna's thirty may have left the unit in the first second, so the test asks for more
  // than ten left and not for an exact number.
  expect(within(BOX).length).toBeGreaterThan(10);
  expect(within(BOX, 'ben')).toEqual([]);
});

test('a stop on one sending account of a transfer leaves the offers of the others', async () => {
  const rig = await new TransferRig().ready();
  onTestFinished(() => rig.close());
  const { trades } = rig.world;
  await rig.submit([SKIN, ...STORED, CLEOS]);
  // Both offers must be waiting for confirmation before the stop, so that there is one to cancel
  // and one to leave alone.
  await rig.reach('NEEDS_CONFIRMATION');
  await rig.reach('NEEDS_CONFIRMATION', 'cleo');
  await rig.ask({ type: 'command.stop', commandId: COMMAND, accountIds: ['cleo', 'ben'] });
  // The restart follows the stop at once: the end of Cleo's part and the other sender's waiting
  // offer both have to survive it.
  rig.restart();
  await rig.connect();
  await rig.reach('ENDED', 'cleo');
  trades.confirm(rig.offer.id);
  await rig.reach('DONE');
  expect(trades.offers('cleo').map(({ state }) => state)).toEqual([OFFER.cancelled]);
});
