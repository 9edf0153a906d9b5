import { expect, test } from 'vitest';
import { Errand, onErrand, URGENCY } from '#engine/kernel/errand.ts';
import { BookScheduler } from '#market/books/scheduler.ts';
import { MarketDataClient } from '#market/source/client.ts';
import { MarketStore } from '#market/store/store.ts';
import { allWares } from '#sandbox/prices/wares.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { openRig } from '#sandbox/testing.ts';
import { guardedFetches } from '../fetches/fetches.ts';

const MINUTE = 60_000;

test('the first prices of a new desk never have Steam shut out its ten accounts', async () => {
  const items = Array.from({ length: 200 }, (_, n) => steamItem(String(1000 + n), 7));
  const names = Array.from({ length: 10 }, (_, n) => `trader${n}`);
  const rig = openRig(...names.map((name, n) => steamAccount(name, n + 1, { items })));
  const { market, web } = rig.world;
  for (const name of names) {
    for (const { id } of items) market.list(name, { assetId: id, priceCents: 500 });
  }
  const { clock } = rig;
  const { marketFetch } = guardedFetches(web.send);
  const fetches = { fetch: marketFetch, memberFetch: marketFetch };
  const books = new BookScheduler({
    source: new MarketDataClient({ ...fetches, userAgent: 'Desk/1', clock }),
    store: MarketStore.memory(),
    clock,
    steamTurn: async (urgency) => {
      const { line } = rig.engine.context.governors.steamRests;
      await onErrand(new Errand(URGENCY[urgency]), () => line.turn());
    },
    onEvent: () => {},
  });
  const held = [...allWares().keys()].slice(0, 300);
  books.setHeld(held.map((name, index) => ({ name, weightCents: index })));
  void books.run();
  await rig.connect();
  await clock.forward(10 * MINUTE);
  const isRead = (name: string) => rig.database.latestCompleteObservation(name, 'steam-market');
  expect(names.filter((name) => !isRead(name))).toEqual([]);
  expect(books.status()).toMatchObject({ stopCause: null });
  expect(books.status().fillDone).toBeGreaterThan(100);
  books.stop();
});
