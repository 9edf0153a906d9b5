import { randomBytes } from 'node:crypto';
import { closeSync, fstatSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { openTradingRecord } from '#engine/kernel/entry/open-record.ts';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { rifle, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';

// Spoils pages of trading records, a part of them in the middle of work, and looks whether the desk
// opens each, whether it lists or buys anything twice, and whether it comes to know again what the
// venues show. Arguments: how many records, and the seed.

const PAGE = 4096;
const HOUR_MS = 3_600_000;
const ITEMS = 8;
const NAMES = ['anna', 'ben'];

/** One to five pages of the file become noise or zeros, as a failing disk leaves them. */
function spoil(path: string, random: () => number): number[] {
  const file = openSync(path, 'r+');
  const pages = fstatSync(file).size / PAGE;
  const spoilt = Array.from({ length: 1 + Math.floor(random() * 5) }, () =>
    Math.floor(random() * pages),
  );
  for (const page of spoilt) {
    const noise = random() < 0.5 ? randomBytes(PAGE) : Buffer.alloc(PAGE);
    writeSync(file, noise, 0, PAGE, page * PAGE);
  }
  closeSync(file);
  return spoilt.map((page) => page + 1);
}

function trader(name: string, index: number) {
  const id = (item: number) => String((index + 1) * 100_000 + item);
  const items = Array.from({ length: ITEMS }, (_, item) => rifle(id(item)));
  return steamAccount(name, index + 1, { items: [...items, steamItem(id(90), STORAGE_UNIT)] });
}

async function play(seed: number): Promise<{ faults: string[]; news: string }> {
  const { random } = new Dice(seed);
  const rig = new EngineRig(NAMES.map(trader));
  const path = join(rig.folder, 'trading.sqlite');
  const { market } = rig.world;
  let serial = 0;
  const commandId = () => `00000000-0000-4000-8000-${String(++serial).padStart(12, '0')}`;
  const lookAtAll = () =>
    rig.during(rig.send({ type: 'refresh.now', accountIds: NAMES }), HOUR_MS).catch(() => {});
  const ask = (accountId: string, part: number) => {
    const half = rig.database.mainItems(accountId).filter(({ def_index }) => def_index === 7);
    const members = half.slice(part * 4, part * 4 + 4).map(({ local_id: localId }, at) => ({
      accountId,
      localId,
      priceReceiveCents: 1000 + at,
    }));
    void rig
      .send({ type: 'command.submit', commandId: commandId(), kind: 'LIST', members, force: true })
      .catch(() => {});
    void rig
      .send({
        type: 'buyOrder.create',
        accountId,
        commandId: commandId(),
        marketHashName: part === 0 ? 'Fracture Case' : 'Clutch Case',
        priceTotalCents: 100,
        quantity: 1,
        currency: market.account(accountId).wallet.currency,
        billingState: 'WA',
      })
      .catch(() => {});
  };

  let isDamaged = false;
  let news = 'Nobody has needed the spoilt pages yet.';
  const openAnew = async (isKnownDamaged: boolean) => {
    rig.database.close();
    const tell = {
      opening: () => {},
      news(_title: string, text: string) {
        news = text;
      },
    };
    const database = await openTradingRecord(path, () => rig.clock.text(), tell, isKnownDamaged);
    database.close();
    isDamaged = false;
    rig.restart();
    rig.database.onDamaged = () => {
      isDamaged = true;
    };
    await rig.connect().catch(() => {});
  };
  try {
    for (const name of NAMES) market.account(name).wallet.balanceCents = 100_000;
    await rig.connect();
    await lookAtAll();
    for (const name of NAMES) ask(name, 0);
    await rig.clock.forward(HOUR_MS / 2);
    await lookAtAll();
    const isAtWork = seed % 4 === 0;
    if (isAtWork) {
      for (const name of NAMES) ask(name, 1);
      await rig.clock.forward(random() ** 2 * 20_000);
    }
    rig.database.close();
    const pages = spoil(path, random);
    await openAnew(false);
    for (let look = 0; look < 4; look += 1) {
      await rig.clock.forward(HOUR_MS / 2);
      await lookAtAll();
      if (isDamaged) await openAnew(true);
    }

    const faults = NAMES.flatMap((name) => {
      const { listings, buyOrders } = market.account(name);
      const assets = listings.map(({ assetId }) => assetId);
      const bought = buyOrders.map(({ hashName }) => hashName);
      const known = rig.database.mainItems(name).length;
      const standing = market.listings(name).length;
      const onRecord = rig.database.raw
        .prepare(
          `SELECT COUNT(*) FROM venue_order
           WHERE account_id = ? AND side = 'SELL' AND state NOT GLOB 'ENDED_*'`,
        )
        .pluck()
        .get(name);
      return [
        new Set(assets).size < assets.length && `${name} listed an item twice`,
        new Set(bought).size < bought.length && `${name} placed an order twice`,
        known < ITEMS + 1 && `of ${name} only ${known} items are known`,
        standing !== onRecord && `${name} has ${standing} listings, and ${onRecord} on record`,
      ].filter((fault) => fault !== false);
    });
    return { faults: faults.map((fault) => `pages ${pages}: ${fault}`), news };
  } finally {
    rig.close();
  }
}

const [records = 200, firstSeed = Date.now() % 1_000_000] = process.argv.slice(2).map(Number);
const told = new Map<string, number>();
let failed = 0;
for (let seed = firstSeed; seed < firstSeed + records; seed += 1) {
  const { faults, news } = await play(seed).catch((error) => ({
    faults: [`does not open: ${error.stack}`],
    news: '',
  }));
  const kind = news.replace(/The damaged file.*/, '').trim();
  told.set(kind, (told.get(kind) ?? 0) + 1);
  const played = seed - firstSeed + 1;
  if (played % 20 === 0) console.log(`${played} records, ${failed} faults`);
  if (faults.length === 0) continue;
  failed += 1;
  console.error(`With seed ${seed}:`, faults);
}
for (const [news, times] of told) console.log(`${times} × ${news}`);
if (failed > 0) process.exit(1);
console.log(`${records} spoilt records: all opened, and nothing was listed or bought twice.`);
