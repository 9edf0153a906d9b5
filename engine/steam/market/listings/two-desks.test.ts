import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { accountId, MINUTE, SECOND } from '#sandbox/steam/market/desk.ts';

const DONE_AT_PRICE = `
  SELECT action.id, item.asset_id AS assetId, action.params_json ->> '$.priceReceiveCents' AS cents
  FROM action
  JOIN work_step ON work_step.id = action.step_id
  JOIN item ON item.local_id = work_step.local_id
  WHERE action.state = 'DONE'
    AND action.kind IN ('CREATE_SELL_LISTING', 'UPDATE_SELL_LISTING_PRICE')`;

test('a price that a desk calls done is the one on the market, whoever else lists the same items', async () => {
  const { random } = new Dice(5);
  const items = Array.from({ length: 20 }, (_, index) => steamItem(String(100 + index), 7));
  const account = steamAccount(accountId, 1, { items });
  const first = new EngineRig([account]);
  const second = new EngineRig([account], first);
  onTestFinished(() => [second, first].forEach((rig) => void rig.close()));
  const { clock, world } = first;
  const { market } = world;
  const listingOf = (assetId: string) =>
    market.listings(accountId).find((listing) => listing.assetId === assetId);
  /** By asset, its price now and since when it has that. */
  const prices = new Map<string, { cents: number | undefined; sinceMs: number }>();
  const told = new Set<string>();
  const wrong: string[] = [];
  let desk = first;
  const look = () => {
    const nowMs = clock.now().getTime();
    for (const { id } of items) {
      const cents = listingOf(id)?.priceCents;
      if (prices.get(id)?.cents !== cents) prices.set(id, { cents, sinceMs: nowMs });
    }
    type Done = { id: string; assetId: string; cents: number };
    for (const { id, assetId, cents } of desk.database.raw.prepare(DONE_AT_PRICE).all() as Done[]) {
      const there = prices.get(assetId);
      // A walk cannot know what is changed while it reads.
      const isWrong = there?.cents !== cents && nowMs - (there?.sinceMs ?? 0) > 10 * SECOND;
      if (isWrong && !told.has(id)) wrong.push(`${assetId} done at ${cents}, not ${there?.cents}`);
      told.add(id);
    }
  };

  for (let turn = 0; turn < 150; turn += 1) {
    // CS2 runs on one computer at a time, so they take turns, and what they were at is cut off.
    if (turn % 25 === 0) {
      desk.restart();
      desk = desk === first ? second : first;
      await clock.forward(20 * SECOND);
      await desk.connect();
      await clock.forward(MINUTE);
    }
    const assetId = String(100 + Math.floor(random() * 20));
    const priceReceiveCents = 100 + Math.floor(random() * 5000);
    const listing = listingOf(assetId);
    const localId = desk.database.itemByAssetId(accountId, assetId)?.local_id ?? '';
    if (random() < 0.3) {
      if (!listing) market.list(accountId, { assetId, priceCents: priceReceiveCents });
      else if (random() < 0.5) market.delist(accountId, listing.id);
      else market.reprice(accountId, listing.id, priceReceiveCents);
    } else {
      const members = [{ accountId, localId, priceReceiveCents }];
      const kind = listing ? (random() < 0.7 ? 'REPRICE' : 'RELIST') : 'LIST';
      const command = { type: 'command.submit', commandId: randomUUID(), kind, members } as const;
      // What the desk knows to be impossible it refuses.
      desk.send({ ...command, force: true }).catch(() => {});
    }
    for (const { id } of market.waiting(accountId))
      if (random() < 0.3) market.confirm(accountId, id);
    for (let step = 0; step < 20; step += 1) {
      await clock.forward(random() * 2 * SECOND);
      look();
    }
  }
  expect(wrong).toEqual([]);
  expect(told.size).toBeGreaterThan(30);
});
