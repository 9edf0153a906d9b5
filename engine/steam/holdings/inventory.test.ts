import { beforeEach, expect, test } from 'vitest';
import { skin, weaponCase } from '#engine/db/holdings/testing.ts';
import type { GcPort } from '#engine/kernel/ports.ts';
import type { Signal } from '#engine/kernel/signals.ts';
import { openTestContext, type TestContext } from '#engine/kernel/testing/context.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import type { GcItemEvent } from '#shared/venues/gc-session.ts';
import { InventoryService } from './inventory.ts';

const UNIT = '40000000001';

let context: TestContext;
let inventory: InventoryService;
let signals: Signal[];
/** What the next snapshot shows, or the sentence it fails with. */
let snapshot: { items: GcItem[]; generation: number } | string;
let told: GcItemEvent[];
/** What happens while the game is asked for the inventory. */
let meanwhile: () => void;

beforeEach(async () => {
  const gc: Partial<GcPort> = {
    async getInventorySnapshot() {
      meanwhile();
      if (typeof snapshot === 'string') throw new Error(snapshot);
      return snapshot;
    },
    async *events() {
      for (;;) yield told.shift() ?? (await new Promise<never>(() => {}));
    },
    drainEvents: () => told.splice(0),
  };
  context = openTestContext({ gc: gc as GcPort });
  context.database.addAccount('anna', '76561198000000001', 'Anna', context.now());
  inventory = new InventoryService(context);
  told = [];
  meanwhile = () => {};
  snapshot = { items: [skin('1'), skin('2')], generation: 1 };
  await inventory.sync('anna');
  inventory.applyEvents('anna', [
    { kind: 'added', item: skin('3', { casketId: UNIT }), generation: 2 },
  ]);
  signals = [];
  context.signals.subscribe((signal) => signals.push(signal));
});

const places = () =>
  Object.fromEntries(
    context.database.items('anna').map((item) => [item.asset_id, item.casket_id ?? item.location]),
  );

test('an older snapshot does not move what an event placed', async () => {
  snapshot = { items: [skin('1'), skin('2')], generation: 10 };
  meanwhile = () =>
    inventory.applyEvents('anna', [
      {
        kind: 'updated',
        previousItem: skin('1'),
        item: skin('1', { casketId: UNIT }),
        generation: 11,
      },
      { kind: 'added', item: skin('4'), generation: 12 },
    ]);
  await inventory.sync('anna');
  expect(places()).toEqual({ 1: UNIT, 2: 'MAIN', 3: UNIT, 4: 'MAIN' });
});

test('a snapshot that fails leaves everything where it is, and an empty one does not', async () => {
  snapshot = 'GC is not connected for anna';
  const failed = await inventory.sync('anna');
  expect(context.database.observation('anna', failed)).toMatchObject({
    complete: 0,
    error: 'GC is not connected for anna',
    generation: null,
  });
  expect(places()).toEqual({ 1: 'MAIN', 2: 'MAIN', 3: UNIT });

  snapshot = { items: [], generation: 20 };
  await inventory.sync('anna');
  expect(places()).toEqual({ 1: 'MISSING', 2: 'MISSING', 3: UNIT });
  expect(signals).toMatchObject([
    { kind: 'observed', surface: 'gc-inventory', complete: false },
    { kind: 'observed', surface: 'gc-inventory', complete: true },
  ]);
});

const added = (item: GcItem): GcItemEvent => ({ kind: 'added', item, generation: 5 });
const removed = (itemId: string): GcItemEvent => ({ kind: 'removed', itemId, generation: 5 });

test.each([
  ['a new item', added(skin('9')), { change: 'added' }, { 9: 'MAIN' }],
  ['an item where it was', added(skin('1')), null, { 1: 'MAIN' }],
  [
    'an item that is stored now',
    added(skin('1', { casketId: UNIT })),
    { change: 'added', casketId: UNIT },
    { 1: UNIT },
  ],
  ['an item that left', removed('1'), { change: 'removed' }, { 1: 'MISSING' }],
  ['an item that left a storage unit', removed('3'), null, { 3: UNIT }],
  ['an item that nobody knew', removed('9'), { change: 'removed' }, {}],
])('the loops hear of %s only when it is news', (_what, event, news, moved) => {
  inventory.applyEvent('anna', event);
  expect(places()).toMatchObject(moved);
  const observed = { kind: 'observed', surface: 'gc-event', complete: true };
  expect(signals).toMatchObject(news ? [observed, { kind: 'gc-item', ...news }] : [observed]);
});

test('old news, placeholders and the end of a session change no item', () => {
  inventory.applyEvents('anna', [
    { kind: 'removed', itemId: '3', generation: 2 },
    added(skin('8', { flags: 8 })),
  ]);
  expect(signals).toEqual([]);
  inventory.applyEvents('anna', [{ kind: 'disconnected', reason: '2', generation: 6 }]);
  expect(signals).toMatchObject([
    { kind: 'observed', complete: false },
    { kind: 'gc-session', state: 'DISCONNECTED', detail: '2' },
  ]);
  expect(places()).toEqual({ 1: 'MAIN', 2: 'MAIN', 3: UNIT });
});

test('an event that cannot be stored costs the others nothing', () => {
  const broken = skin('5', { defIndex: null as unknown as number });
  inventory.applyEvents('anna', [added(skin('4')), added(broken), added(skin('6'))]);
  expect(places()).toMatchObject({ 4: 'MAIN', 6: 'MAIN' });
  expect(context.database.events('anna').map(({ kind }) => kind)).toEqual(['gc-event-error']);
});

test('a thousand events leave the others their turn, and are stored in order', async () => {
  told = Array.from({ length: 1000 }, (_, index) => ({
    kind: 'added',
    item: weaponCase(String(1000 + (index % 500))),
    generation: 100 + index,
  }));
  inventory.startEventLoop('anna');
  expect(() => inventory.startEventLoop('anna')).toThrow('GC event loop already active for anna');
  const stored = () => signals.filter(({ kind }) => kind === 'observed').length;
  const turns = new Set<number>();
  while (stored() < 1000) {
    await new Promise((resolve) => setImmediate(resolve));
    turns.add(stored());
  }
  expect(turns.size).toBeGreaterThan(10);
  expect(context.database.itemByAssetId('anna', '1499')?.location_generation).toBe(1099);
});
