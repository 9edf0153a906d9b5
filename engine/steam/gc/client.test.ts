import { beforeEach, expect, test } from 'vitest';
import { isHiddenGcItem } from '#engine/db/holdings/keys.ts';
import type { AuthPort, GcPort } from '#engine/kernel/ports.ts';
import { idle, type ManualClock } from '#engine/kernel/testing/clock.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { answerAfter, openSteamContext } from '#sandbox/steam/testing.ts';
import type { SteamWorld } from '#sandbox/steam/world.ts';
import type { GameCoordinatorClient } from './client.ts';
import { encodeNameItem } from './messages.ts';

const UNIT = '40000000001';
const RIFLE = '41000000001';
const CASE = '41000000002';
const STORED = '41000000003';

let clock: ManualClock;
let world: SteamWorld;
let auth: AuthPort;
let gc: GcPort;
/** How many wait for their time to come. */
let asleep: number;

beforeEach(() => {
  const items = [
    steamItem(UNIT, 1201, { customName: 'Cases' }),
    steamItem(RIFLE, 7),
    steamItem(CASE, 4001),
    steamItem(STORED, 4001, { casketId: UNIT }),
  ];
  const context = openSteamContext(steamAccount('anna', 1, { items }));
  ({ clock, world } = context);
  ({ auth, gc } = context.ports);
  const { sleep } = clock;
  asleep = 0;
  clock.sleep = async (...wait) => {
    asleep += 1;
    await sleep.apply(clock, wait);
    asleep -= 1;
  };
});

const after = <Value>(ms: number, answer: Promise<Value>) => answerAfter(clock, ms, answer);

const connect = (ms = 10_000) => after(ms, gc.connect('anna', 30_000));
/** Without the rewards and rentals that the game lists as well. */
const ownedIds = async () => {
  const { items } = await gc.getInventorySnapshot('anna');
  return items.filter((item) => !isHiddenGcItem(item)).map(({ id }) => id);
};
const generation = () => gc.connectionStatus('anna').generation ?? Number.NaN;

test('a name is written as the game reads it', () => {
  expect(encodeNameItem(0, '40000000001', 'Été').toString('hex')).toBe(
    '08001081a0be8195012205c38974c3a9',
  );
});

test('everyone who connects an account waits for the same greeting', async () => {
  const startedMs = clock.now().getTime();
  const both = (await after(5000, Promise.all([1, 2].map(() => gc.connect('anna', 30_000))))) as {
    generation: number;
  }[];
  expect(both.map((one) => one.generation)).toEqual([startedMs * 1000 + 1, startedMs * 1000 + 1]);
  expect(gc.connectionStatus('anna')).toMatchObject({
    state: 'CONNECTED',
    detail: 'connected to the CS2 Game Coordinator',
  });
  expect(world.coordinatorsOf(world.account('anna'))).toHaveLength(1);
});

test('the snapshot leaves out what lies in storage units, also after a look into them', async () => {
  await connect();
  const contents = await after(1000, gc.getCasketContents('anna', UNIT));
  expect(contents).toMatchObject({ completeness: 'complete', transport: 'wire', containsCount: 1 });
  const before = generation();
  expect(await ownedIds()).toEqual([UNIT, RIFLE, CASE]);
  expect(generation()).toBe(before + 1);
  // The thousand items of a look are no news, for the look itself brings them.
  expect(gc.drainEvents('anna')).toEqual([]);
  expect(await gc.getCasketContents('anna', UNIT)).toMatchObject({ transport: 'cache' });
});

test('what is stored during a look is seen by it', async () => {
  await connect();
  const storing = gc.addToCasket('anna', UNIT, RIFLE);
  const looking = gc.getCasketContents('anna', UNIT);
  expect(await after(1000, looking)).toMatchObject({
    completeness: 'complete',
    containsCount: 2,
  });
  expect(await storing).toMatchObject({ kind: 'SUBMITTED' });
});

test('an inventory that never came is no empty one', async () => {
  await connect();
  world.dropCoordinator('anna');
  world.behaviour.sendsInventory = false;
  expect(await connect(70_000)).toBe(
    'could not reach the CS2 Game Coordinator: it did not send the inventory',
  );
  await expect(gc.getInventorySnapshot('anna')).rejects.toThrow('GC is not connected for anna: ');

  world.behaviour.sendsInventory = true;
  world.account('anna').items = [];
  await connect();
  expect(await ownedIds()).toEqual([]);
});

test('what came out of storage just before the game started anew is not shown by the Community yet', async () => {
  await connect();
  expect(gc.shownSince('anna')).not.toBeNull();
  world.behaviour.arrange('retrieve-item', 'late');
  const moving = gc.removeFromCasket('anna', UNIT, STORED);
  await clock.forward(1000);
  world.coordinatorsOf(world.account('anna'))[0]?.restart();
  await clock.forward(0);
  expect(gc.shownSince('anna')).toBeNull();
  await after(10_000, moving);
});

test('a game that starts anew without the inventory is not read from memory', async () => {
  await connect();
  world.behaviour.sendsInventory = false;
  world.coordinatorsOf(world.account('anna'))[0]?.restart();
  world.take('anna', RIFLE);
  await expect(gc.getInventorySnapshot('anna')).rejects.toThrow('it did not send the inventory');

  world.behaviour.sendsInventory = true;
  await connect();
  expect(await ownedIds()).toEqual([UNIT, CASE]);
});

test('moves and names are told apart from what never happened', async () => {
  await connect();
  expect(await after(1000, gc.addToCasket('anna', UNIT, RIFLE))).toEqual({
    kind: 'SUBMITTED',
    evidence: 'CasketAdded notification',
    raw: 1013,
  });
  await after(1000, gc.getCasketContents('anna', UNIT));
  expect(await after(1000, gc.removeFromCasket('anna', UNIT, RIFLE))).toEqual({
    kind: 'SUBMITTED',
    evidence: 'CasketRemoved notification',
    raw: 1014,
  });
  // What takes the rifle's place is not mistaken for it.
  await after(1000, gc.addToCasket('anna', UNIT, CASE));
  expect(await after(1000, gc.getCasketContents('anna', UNIT))).toMatchObject({
    completeness: 'complete',
    items: [{ id: CASE }, { id: STORED }],
  });
  await after(1000, gc.removeFromCasket('anna', UNIT, CASE));
  expect(await after(1000, gc.nameItem('anna', UNIT, 'Été'))).toMatchObject({
    kind: 'SUBMITTED',
    raw: { notification: 'NameItem', itemIds: [UNIT] },
  });
  expect(await gc.listStorageUnits('anna')).toMatchObject([{ label: 'Été', containsCount: 1 }]);

  world.behaviour.arrange('store-item', 'silent');
  expect(await after(5000, gc.addToCasket('anna', UNIT, RIFLE))).toEqual({
    kind: 'AMBIGUOUS',
    cause: 'timeout',
    raw: 'casket operation timeout',
  });
  const cutOff = gc.addToCasket('anna', UNIT, CASE);
  world.dropLine();
  expect(await after(0, cutOff)).toMatchObject({ cause: 'transport', raw: 'GC disconnected' });
  expect(await gc.nameItem('anna', UNIT, 'x')).toMatchObject({ reason: 'gc-disconnected' });
});

test('a full storage unit and a full inventory refuse the move that waits longest', async () => {
  const { items } = world.account('anna');
  const fill = (first: number, casketId: string | null, count: number) => {
    for (let id = first; id < first + count; id += 1) {
      items.push(steamItem(String(id), 4001, { casketId }));
    }
  };
  fill(42_000_000_000, UNIT, 999);
  fill(43_000_000_000, null, 997);
  await connect();
  const full = { kind: 'DEFINITIVELY_REJECTED', reason: 'casket-full', raw: 1011 };
  const both = [RIFLE, CASE].map((id) => gc.addToCasket('anna', UNIT, id));
  expect(await after(1000, Promise.all(both))).toEqual([full, full]);
  expect(await after(1000, gc.removeFromCasket('anna', UNIT, STORED))).toMatchObject({
    reason: 'inventory-full',
  });
});

test('a game coordinator that starts anew without a word is known to have done so', async () => {
  await connect();
  const before = gc.connectionStatus('anna');
  await clock.forward(60_000);
  const { items } = world.account('anna');
  items.splice(1, 1);
  world.coordinatorsOf(world.account('anna'))[0]?.restart();
  const now = gc.connectionStatus('anna');
  expect(now.state).toBe('CONNECTED');
  expect(now.generation).toBeGreaterThan(before.generation ?? 0);
  // By this the account's watch sees that there is something to catch up with.
  expect(now.observedAt).not.toBe(before.observedAt);
  expect(await ownedIds()).toHaveLength(2);
});

test('a game that starts elsewhere takes the account, and its end gives it back', async () => {
  await connect();
  world.playElsewhere('anna', 570);
  expect(gc.connectionStatus('anna').state).toBe('BLOCKED_ELSEWHERE');
  expect(await connect(70_000)).toContain('playing app 570, which takes the Game Coordinator');
  world.dropLine();
  world.playElsewhere('anna', null);
  await clock.forward(5000);
  // Steam says nothing to a client that logs on when nobody plays any more.
  expect(gc.connectionStatus('anna').state).toBe('DISCONNECTED');
  expect(await connect()).toMatchObject({ connected: true });
});

test('whoever plays elsewhere is named, and gives the account back', async () => {
  world.playElsewhere('anna', 730);
  expect(await connect(70_000)).toMatch(/is playing CS2 or runs this desk, /);
  expect(gc.connectionStatus('anna')).toMatchObject({
    state: 'BLOCKED_ELSEWHERE',
    generation: null,
  });
  world.playElsewhere('anna', null);
  expect(gc.connectionStatus('anna').detail).toBe('the other session released this account');
  expect(await connect()).toMatchObject({ connected: true });
});

test('a game coordinator that stays silent is given two tries', async () => {
  world.behaviour.arrange('coordinator-greeting', 'lost', 20);
  expect(await connect(70_000)).toBe(
    'could not reach the CS2 Game Coordinator: connectedToGC timeout',
  );
  expect(gc.connectionStatus('anna').state).toBe('DISCONNECTED');
});

test('a game that was updated refuses the desk, and the desk says what helps', async () => {
  world.behaviour.oldestGameClient = 9_000_000;
  expect(await connect(70_000)).toMatch(
    /turned this desk away \(Version mismatch\). After an update of CS2/,
  );
});

test('one reader follows the account over drops, refusals and new clients', async () => {
  await connect();
  const heard: { kind: string; generation: number }[] = [];
  (async () => {
    for await (const event of gc.events('anna')) heard.push(event);
  })();
  world.dropLine();
  await connect();
  world.give('anna', steamItem('44000000001', 7));
  const [refused] = world.coordinatorsOf(world.account('anna'));
  refused?.refuse('maintenance', 2);
  await connect();
  world.take('anna', RIFLE);
  await idle();
  expect(heard.map(({ kind }) => kind)).toEqual(['disconnected', 'added', 'removed']);
  const generations = heard.map((event) => event.generation);
  expect(generations).toEqual([...generations].sort((one, other) => one - other));
  expect(new Set(generations).size).toBe(3);
});

test('what a replaced client still says is not heard', async () => {
  await connect();
  world.linesOf('anna')[0]?.expel(34);
  await connect();
  const [replaced] = world.opened;
  replaced?.emit('playingState', true, 570);
  replaced?.emit('disconnected', 3);
  replaced?.emit('error', new Error('late'));
  expect(world.opened).toHaveLength(2);
  expect((gc as GameCoordinatorClient).client('anna')).toBe(world.opened[1]);
  expect(gc.connectionStatus('anna').state).toBe('CONNECTED');
});

test('a sign-out ends a connect that is under way', async () => {
  world.behaviour.arrange('coordinator-greeting', 'lost', 20);
  const connecting = gc.connect('anna', 30_000);
  await clock.forward(10_000);
  gc.disconnect('anna');
  await auth.signOut('anna');
  expect(await after(60_000, connecting)).toBe(
    'GC is not connected for anna: signed out of Steam in this window',
  );
  expect(gc.connectionStatus('anna')).toMatchObject({
    state: 'DISCONNECTED',
    detail: 'signed out of Steam in this window',
  });
  // Also the library has stopped greeting.
  await clock.forward(300_000);
  expect(asleep).toBe(0);
});
