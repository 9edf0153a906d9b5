import { expect, test } from 'vitest';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { EVENT, type HistoryEvent } from '#sandbox/steam/market/state.ts';
import { openRig } from '#sandbox/testing.ts';

const MINUTE = 60_000;
const LONG_AGO_MS = Date.parse('2020-01-01T00:00:00Z');
const minuteOf = (sale: number) => new Date(LONG_AGO_MS + sale * MINUTE).toISOString();

/** Anna has sold so many items, one a minute. The engine is told to learn her listing times. */
function openHistory(sales: number, since?: string) {
  const rig = openRig(steamAccount('anna', 1), steamAccount('bert', 2));
  rig.restart({ listingTimes: { accountIds: ['anna'], since } });
  const account = rig.world.market.account('anna');
  const { history } = account;
  const add = (count: number, rest: Partial<HistoryEvent> = {}) => {
    for (let added = 0; added < count; added += 1) {
      const atMs = LONG_AGO_MS + history.length * MINUTE;
      const asked = { currency: 3, cents: 100, feeCents: 15 };
      const names = {
        listingId: String(1000 + history.length * 10),
        assetId: '1',
        hashName: 'Case',
      };
      const listedMs = atMs - 5000;
      history.push({ type: EVENT.sold, atMs, listedMs, ...names, asked, paid: asked, ...rest });
    }
  };
  add(sales);
  const heard = rig.world.web.watch('market-history-query');
  const asked = () => heard.splice(0).map(({ url }) => url.searchParams.get('qp'));
  return {
    rig,
    account,
    add,
    asked,
    sync: () => rig.during(rig.services.listingTimes.sync('anna')),
    stored: () => rig.database.raw.prepare('SELECT * FROM market_history_time').all(),
    events: (kind: string) =>
      rig.database
        .events('anna')
        .filter((event) => event.kind === kind)
        .map((event) => JSON.parse(event.payload_json)),
  };
}

test('200 sales take two walks, and the scheduler goes on for the named account only', async () => {
  const { rig, sync, asked, stored, events } = openHistory(200);
  const cursor = () =>
    JSON.parse(rig.database.checkpoint('anna', 'steam-market-listing-times')?.cursor_json ?? '{}');
  expect((await sync()).coverage).toMatchObject({ depth: 150 });
  expect(asked()).toEqual(['[0,50]', '[50,25]', '[75,25]', '[100,25]', '[125,25]']);
  await rig.connect();
  await rig.until(() => cursor().stopped, 3 * MINUTE);
  expect(asked()).toEqual(['[0,50]', '[150,25]', '[175,25]']);
  expect(cursor()).toMatchObject({ depth: 200, stopped: 'end', last: { stored: 50, known: 50 } });

  await rig.clock.forward(61 * MINUTE);
  expect(new Set(asked())).toEqual(new Set(['[0,50]']));
  expect(events('listing-times-backfill-stopped')).toEqual([{ reason: 'end', depth: 200 }]);
  expect(stored()).toHaveLength(200);
  const ref = { surface: 'steam-market-listing-times', scope: { kind: 'account' } } as const;
  const need = { ref, startedAfter: rig.clock.text(), priority: 'person' } as const;
  expect(await rig.services.reads.need('bert', need)).toMatchObject({ reason: 'no-venue' });
});

test('a purchase is stored with its fee, a sale with what it brought, and nothing else', async () => {
  const { rig, add, sync } = openHistory(0);
  add(1, { type: EVENT.bought, asked: { currency: 23, cents: 700, feeCents: 105 } });
  add(1, { paid: { currency: 1, cents: 2, feeCents: 2 } });
  add(1, { type: EVENT.listed, paid: null });
  expect((await sync()).tally).toMatchObject({ events: 3, stored: 2, otherType: 1, unmatched: 2 });
  const page = await rig.ask({ type: 'history.times', accountIds: ['anna'], pageSize: 50 });
  expect(page).toMatchObject({
    rows: [
      { eventType: 4, amountCents: 115, currency: 3, occurredAt: minuteOf(0) },
      { eventType: 3, amountCents: 100, currency: 3, listedAt: '2020-01-01T00:00:55.000Z' },
    ],
  });
});

test('a later report fills what was missing, and never overwrites a time', async () => {
  const { account, add, sync, stored, events } = openHistory(0);
  add(1, { listedMs: null });
  const sale = account.history[0] as HistoryEvent;
  await sync();
  sale.listedMs = LONG_AGO_MS - MINUTE;
  await sync();
  for (const minutes of [1, 2]) {
    sale.atMs = LONG_AGO_MS + minutes * MINUTE;
    await sync();
  }
  expect(stored()).toMatchObject([
    { occurred_at: minuteOf(0), listed_at: minuteOf(-1), conflict_occurred_at: minuteOf(1) },
  ]);
  expect(events('listing-times-quarantined')).toEqual([{ conflicts: 1, differs: 0 }]);
});

test('more than a page of new sales is bridged, and the old stop comes back', async () => {
  const { add, sync, asked, stored, events } = openHistory(140);
  await sync();
  add(90);
  asked();
  expect((await sync()).coverage).toMatchObject({ depth: 150, stopped: 'end' });
  expect(asked()).toEqual(['[0,50]', '[50,25]', '[75,25]']);
  expect(stored()).toHaveLength(230);
  expect(events('listing-times-backfill-stopped')).toHaveLength(1);
});

type History = ReturnType<typeof openHistory>;

test.each<[string, number, string | undefined, (history: History) => unknown]>([
  ['since', 75, minuteOf(140), () => {}],
  ['no-listing-times', 125, undefined, ({ add }) => add(200, { listedMs: null })],
  [
    'query-my-history-refused',
    100,
    undefined,
    ({ account }) => Object.assign(account, { historyQueryDepth: 100 }),
  ],
])('the walk into the past stops for "%s"', async (stopped, depth, since, arrange) => {
  const history = openHistory(200, since);
  arrange(history);
  expect(await history.sync()).toMatchObject({ complete: true, coverage: { stopped, depth } });
  expect(history.rig.services.listingTimes.backfillPending('anna')).toBe(false);
});

test('a walk that fails or gives way keeps what it has read', async () => {
  const { rig, sync, stored } = openHistory(200);
  // At a connect every other surface waits to be read.
  await rig.connect();
  await rig.clock.forward(MINUTE);
  expect(stored()).toHaveLength(50);
  rig.restart();
  let requests = 0;
  rig.world.web.misfortune = () => (++requests === 3 ? 'down' : undefined);
  expect(await sync()).toMatchObject({ complete: false, coverage: { depth: 75 } });
  expect(stored()).toHaveLength(75);
});
