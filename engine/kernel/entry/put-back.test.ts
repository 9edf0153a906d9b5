import { randomUUID } from 'node:crypto';
import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buyingOn } from '#sandbox/steam/market/buying.ts';
import { accountId, MINUTE, openMarketDesk, RIFLE } from '#sandbox/steam/market/desk.ts';
import { openTradingRecord } from './open-record.ts';

const DAY = 24 * 60 * MINUTE;

async function openDesk() {
  const desk = await openMarketDesk();
  const { rig } = desk;
  const path = join(rig.folder, 'trading.sqlite');
  const news: string[] = [];
  const tell = { opening() {}, news: (_title: string, text: string) => news.push(text) };
  return {
    ...desk,
    news,
    /** Copies the record as a backup does. */
    copy() {
      rig.database.raw.prepare('VACUUM INTO ?').run(`${path}.copy`);
    },
    /** The desk is closed, a copy may take the record's place, and the desk is opened again. */
    async reopen(record: 'same' | 'copy') {
      rig.database.close();
      if (record === 'copy') {
        for (const part of ['', '-wal', '-shm']) rmSync(path + part, { force: true });
        renameSync(`${path}.copy`, path);
      }
      (await openTradingRecord(path, () => rig.clock.text(), tell, false)).close();
      rig.restart();
      await rig.connect();
    },
  };
}

test('of an earlier copy nothing is sent that waited in it, and what is out stays', async () => {
  const desk = await openDesk();
  const { rig, web, market, news } = desk;
  await desk.reopen('same');
  await buyingOn(desk).create();
  const sells = web.watch('market-sell');
  const commandId = randomUUID();
  const members = [RIFLE, '102', '103'].map((assetId) => ({
    accountId,
    localId: desk.localId(assetId),
    priceReceiveCents: 900,
  }));
  await rig.ask({ type: 'command.submit', commandId, kind: 'LIST', members });
  await rig.until(() => sells.length === 1);
  desk.copy();
  // The others wait for their turn until Steam has answered the first. What it took is not taken back.
  const { bucket } = rig.engine.context.governors.forMutation(accountId, 'CREATE_SELL_LISTING');
  for (let spent = 0; spent < 100; spent += 1) bucket.debit();
  await rig.clock.forward(1000);
  await rig.ask({ type: 'command.stop', commandId });
  await rig.clock.forward(5 * MINUTE);
  await desk.reopen('same');
  expect([news, sells.length]).toEqual([[], 1]);

  await desk.reopen('copy');
  expect(news).toEqual([expect.stringContaining('stopped before it was sent: 2 listings.')]);
  await rig.clock.forward(DAY / 2);
  expect([sells.length, market.listings(accountId).length]).toEqual([1, 1]);
  expect(market.buyOrders(accountId)).toHaveLength(1);
  await desk.reopen('same');
  expect(news).toHaveLength(1);
});
