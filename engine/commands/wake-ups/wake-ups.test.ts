import { expect, test, vi } from 'vitest';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { BOX, CRATE, ids, inUnit, loose, openDesk } from '#sandbox/command-desk.ts';
import { Alarms } from './alarms.ts';

const toBox = { destinationCasketId: BOX };
const priced = { priceReceiveCents: 500 };
const SECOND = 1000;
const MINUTE = 60 * SECOND;

test('of the times set for one key only the earliest rings', async () => {
  const clock = new ManualClock();
  const alarms = new Alarms(clock);
  const rung: string[] = [];
  const set = (key: string, minutes: number) =>
    alarms.set(key, clock.now().getTime() + minutes * MINUTE, () => rung.push(`${key} ${minutes}`));
  for (const minutes of [30, 60, 10]) set('a', minutes);
  set('b', 20);
  set('c', 90);
  await clock.forward(80 * MINUTE);
  alarms.stop();
  await clock.forward(80 * MINUTE);
  expect(rung).toEqual(['a 10', 'b 20']);
});

test('a restart takes a command up where it stood, and sends nothing twice', async () => {
  const { rig, members, submit, within, sentAtMs, events } = await openDesk({
    anna: inUnit(CRATE, ids(150)),
  });
  const commandId = await submit('TRANSFER', members(ids(150), toBox));
  await rig.clock.forward(5000);
  rig.restart();
  await rig.connect();
  await rig.clock.forward(2 * MINUTE);
  expect(within(BOX)).toEqual(ids(150));
  expect(sentAtMs('RETRIEVE_FROM_CASKET')).toHaveLength(150);
  expect(events('command-resumed')).toEqual([{ commandId }]);
  const progress = await rig.send({ type: 'command.read', commandId });
  expect(progress).toMatchObject({ state: 'COMPLETE', observedCompleted: 150 });
  expect(progress.members).toHaveLength(100);
});

test('after a restart all that was asked for goes on, however many commands it is', async () => {
  const items = ids(130);
  const { rig, members, submit, state, within } = await openDesk({ anna: loose(items) });
  const commandIds = await Promise.all(
    items.map((item) => submit('STORE', members([item], toBox))),
  );
  rig.restart();
  await rig.connect();
  await rig.until(() => within(BOX).length === items.length);
  await rig.until(() => commandIds.every((commandId) => state(commandId) === 'COMPLETE'));
});

test('a command goes on when nothing but the news of its start could not be written', async () => {
  const { rig, members, submit, state, within } = await openDesk({ anna: loose(ids(3)) });
  const { database } = rig;
  const write = database.setCommandState;
  vi.spyOn(database, 'setCommandState').mockImplementationOnce((...written) => {
    database.raw.pragma('query_only = ON');
    try {
      write(...written);
    } finally {
      database.raw.pragma('query_only = OFF');
    }
  });
  const commandId = await submit('STORE', members(ids(3), toBox));
  await rig.clock.forward(5 * 60_000);
  expect([state(commandId), within(BOX)]).toEqual(['COMPLETE', ids(3)]);
});

test('an engine that quits in the middle of a command fails none of it', async () => {
  const { rig, members, submit, state, within } = await openDesk({ anna: loose(ids(20)) });
  const commandId = await submit('STORE', members(ids(20), toBox));
  await rig.clock.forward(1060);
  rig.engine.shutdown();
  rig.engine.context.ports.gc.disconnect('anna');
  await rig.clock.forward(1500);
  rig.restart();
  await rig.connect();
  await rig.clock.forward(MINUTE);
  expect([state(commandId), within(BOX)]).toEqual(['COMPLETE', ids(20)]);
});

test('a move that waits to be sent again needs no timer from before the restart', async () => {
  const { rig, members, submit, hops } = await openDesk({ anna: loose(['1']) });
  rig.world.steam.behaviour.arrange('store-item', 'lost', 3);
  const commandId = await submit('STORE', members(['1'], toBox));
  await rig.clock.forward(30_000);
  expect(hops(commandId)).toEqual(['STORE RETRYING']);
  rig.restart();
  await rig.connect();
  await rig.clock.forward(30_000);
  expect(hops(commandId)).toEqual(['STORE DONE']);
});

test.each([
  ['that Steam did not hear', 'lost'],
  ['whose answer got lost', 'silent'],
] as const)(
  'a move %s is proven also when the clock was set back meanwhile',
  async (_how, fate) => {
    const { rig, members, submit, hops, sentAtMs } = await openDesk({ anna: loose(ids(3)) });
    rig.world.steam.behaviour.arrange('store-item', fate);
    const commandId = await submit('STORE', members(ids(3), toBox));
    await rig.until(() => sentAtMs('STORE_IN_CASKET').length > 0);
    rig.clock.shift(-2 * 60 * MINUTE);
    await rig.until(() => hops(commandId).every((hop) => hop === 'STORE DONE'));
  },
);

test('a stage that opens long after its dispatch has the looks taken that it lacks', async () => {
  const { rig, members, submit, hops, listElsewhere } = await openDesk({ anna: loose(['1']) });
  await listElsewhere(['1']);
  rig.world.web.misfortune = ({ name }) => (name === 'market-listings' ? 'down' : undefined);
  const commandId = await submit('DELIST_TO_STORE', members(['1'], toBox));
  await rig.clock.forward(8 * MINUTE);
  rig.world.web.calmDown();
  await rig.ask({ type: 'refresh.scope', accountIds: ['anna'] });
  await rig.until(() => hops(commandId).includes('STORE DONE'), 30 * MINUTE);
});

test('accounts that lose the game during a dispatch go on when it is back, and fail nothing', async () => {
  const { rig, members, submit, state, hops, within, sentAtMs } = await openDesk({
    anna: loose(ids(60)),
    ben: loose(ids(60)),
    cleo: loose(ids(300)),
  });
  const commandId = await submit('STORE', [
    ...members(ids(60), toBox),
    ...members(ids(60), toBox, 'ben'),
    ...members(ids(300), toBox, 'cleo'),
  ]);
  await rig.clock.forward(3000);
  rig.world.steam.dropLine('anna');
  rig.world.steam.playElsewhere('ben', 730);
  await rig.clock.forward(20_000);
  rig.world.steam.playElsewhere('ben', null);
  expect([within(BOX).length < 60, within(BOX, 'ben').length < 60]).toEqual([true, true]);
  expect(rig.services.commands.dispatching()).toEqual([commandId]);
  await rig.until(() => hops(commandId).every((hop) => hop === 'STORE DONE'));
  expect(state(commandId)).toBe('COMPLETE');
  expect([within(BOX), within(BOX, 'ben')]).toEqual([ids(60), ids(60)]);
  expect(sentAtMs('STORE_IN_CASKET')).toHaveLength(420);
});

test('a new session with the game is not made to pay for what the last one left unanswered', async () => {
  const { rig, members, submit, hops } = await openDesk({ anna: loose(ids(60)) });
  const commandId = await submit('STORE', members(ids(60), toBox));
  await rig.clock.forward(2000);
  rig.world.steam.behaviour.arrange('store-item', 'lost', 10);
  await rig.clock.forward(1000);
  rig.world.steam.dropLine('anna');
  await rig.until(() => hops(commandId).every((hop) => hop === 'STORE DONE'));
});

test('moves wait for a game that stays away, and the command says so', async () => {
  const { rig, members, submit, state, hops, within } = await openDesk({ anna: loose(ids(60)) });
  const commandId = await submit('STORE', members(ids(60), toBox));
  await rig.clock.forward(3000);
  rig.world.steam.playElsewhere('anna', 730);
  await rig.clock.forward(10 * MINUTE);
  expect([state(commandId), rig.database.command(commandId)?.reject_reason]).toEqual([
    'PARTIAL',
    expect.stringContaining('another computer signed into this Steam account is playing CS2'),
  ]);
  expect(hops(commandId)).toContain('STORE QUEUED');
  rig.world.steam.playElsewhere('anna', null);
  await rig.until(() => state(commandId) === 'COMPLETE');
  await rig.until(() => hops(commandId).every((hop) => hop === 'STORE DONE'));
  expect(within(BOX)).toEqual(ids(60));
});

test('an account that is away fails the dispatch only after the others, and joins when it is back', async () => {
  const { rig, members, submit, state, within } = await openDesk({
    anna: loose(ids(300)),
    ben: loose(['1']),
  });
  const commandId = await submit('STORE', [
    ...members(['1'], toBox, 'ben'),
    ...members(ids(300), toBox),
  ]);
  rig.restart();
  expect(state(commandId)).toBe('REJECTED');

  await rig.connect();
  const again = await submit('STORE', [
    ...members(['1'], toBox, 'ben'),
    ...members(ids(300), toBox),
  ]);
  rig.world.steam.playElsewhere('ben', 730);
  await rig.until(() => state(again) === 'PARTIAL');
  expect([within(BOX).length, within(BOX, 'ben')]).toEqual([300, []]);
  expect(rig.database.command(again)?.reject_reason).toMatch(/^\w*Error: /);

  rig.world.steam.playElsewhere('ben', null);
  await rig.until(() => state(again) === 'COMPLETE');
  expect(within(BOX, 'ben')).toEqual(['1']);
});

test('an account whose part is done is not connected again, and cannot fail the others', async () => {
  const { rig, members, submit, state, within } = await openDesk({
    anna: loose(ids(40)),
    ben: loose(['1']),
  });
  const commandId = await submit('STORE', [
    ...members(['1'], toBox, 'ben'),
    ...members(ids(40), toBox),
  ]);
  await rig.clock.forward(2000);
  rig.restart();
  await rig.ask({ type: 'session.signOut', accountId: 'ben' });
  await rig.ask({ type: 'session.connect', accountId: 'anna' });
  await rig.clock.forward(MINUTE);
  expect([state(commandId), within(BOX).length]).toEqual(['COMPLETE', 40]);
});

test('listings wait while their account is signed out, and each goes out once when it is back', async () => {
  const { rig, members, submit, state, sentAtMs } = await openDesk({ anna: loose(ids(12)) });
  const commandId = await submit('LIST', members(ids(12), priced));
  await rig.clock.forward(3000);
  await rig.ask({ type: 'session.signOut', accountId: 'anna' });
  const sent = sentAtMs('CREATE_SELL_LISTING').length;
  await rig.clock.forward(10 * MINUTE);
  expect([state(commandId), sentAtMs('CREATE_SELL_LISTING').length]).toEqual(['RUNNING', sent]);
  await rig.connect();
  await rig.until(() => state(commandId) === 'COMPLETE');
  expect(rig.world.market.listings('anna')).toHaveLength(12);
  expect(sentAtMs('CREATE_SELL_LISTING')).toHaveLength(12);
});

test('nothing is tried for an account whose sign-in Steam took back, until somebody signs in', async () => {
  const { rig, members, submit, state, sentAtMs } = await openDesk({ anna: loose(ids(12)) });
  const accountId = 'anna';
  const kind = 'UPDATE_SELL_LISTING_PRICE';
  const repriced = () =>
    rig.world.market.listings(accountId).filter(({ priceCents }) => priceCents === 600).length;
  const listed = await submit('LIST', members(ids(12), priced));
  await rig.until(() => state(listed) === 'COMPLETE');
  // Until then Steam takes no new price.
  await rig.clock.forward(10 * MINUTE);
  const commandId = await submit('REPRICE', members(ids(12), { priceReceiveCents: 600 }));
  await rig.until(() => repriced() === 2);
  rig.world.steam.revokeSignIns(accountId);
  await rig.clock.forward(SECOND);
  const tried = sentAtMs(kind).length;
  await rig.clock.forward(10 * MINUTE);
  expect(sentAtMs(kind)).toHaveLength(tried);
  const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect(rows.filter(({ memberState }) => memberState === 'QUEUED').at(-1)?.reason).toBe(
    'This account is signed out of Steam. Connect it, and this goes on by itself.',
  );
  const [reads] = await rig.ask({ type: 'refresh.status', accountIds: [accountId] });
  expect(reads?.reason).not.toBe('gc-disconnected');

  await rig.during(rig.signIn(accountId));
  await rig.until(() => state(commandId) === 'COMPLETE');
  expect([repriced(), sentAtMs(kind).length]).toEqual([12, 12]);
});

test('a listing that is asked of a signed-out account is refused, not kept for later', async () => {
  const { rig, members, submit } = await openDesk({ anna: loose(['1']) });
  await rig.ask({ type: 'session.signOut', accountId: 'anna' });
  await expect(submit('LIST', members(['1'], priced))).rejects.toThrow(
    'anna is signed out; connect it and press again',
  );
  await rig.connect();
  await submit('LIST', members(['1'], priced));
  await rig.until(() => rig.world.market.listings('anna').length === 1);
});
