import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { openTradingRecord } from '#engine/kernel/entry/open-record.ts';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { rifle, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { faultsOf } from './record-faults.ts';

// Spoils trading records, a part of them in the middle of work, and looks whether the desk opens
// each, whether it lists or buys anything twice, and whether it comes to know again what the venues
// show. Arguments: how many records, the seed, and one way to spoil them all.

const PAGE = 4096;
const SECTOR = 512;
const HOUR_MS = 3_600_000;
const ITEMS = 8;
const NAMES = ['anna', 'ben'];

type Random = () => number;

/** The files of a record as a killed desk leaves them. */
interface Files {
  record: Buffer;
  log: Buffer;
  /** The record's file as it was half an hour ago. */
  before: Buffer;
  /** The pages that hold rows of work. */
  ofWork: readonly number[];
}

const somePage = (file: Buffer, random: Random) => Math.floor((random() * file.length) / PAGE);

/** A failing disk leaves noise or zeros. */
function overwrite(file: Buffer, from: number, length: number, random: Random): void {
  const noise = random() < 0.5 ? randomBytes(length) : Buffer.alloc(length);
  noise.copy(file, from);
}

const WAYS: Record<string, (files: Files, random: Random) => void> = {
  pages({ record }, random) {
    overwrite(record, somePage(record, random) * PAGE, PAGE, random);
  },
  work({ record, ofWork }, random) {
    const page = ofWork[Math.floor(random() * ofWork.length)] ?? 1;
    overwrite(record, (page - 1) * PAGE, PAGE, random);
  },
  sectors({ record }, random) {
    const at = somePage(record, random) * PAGE + Math.floor(random() * 8) * SECTOR;
    overwrite(record, at, SECTOR, random);
  },
  log({ log }, random) {
    if (log.length > 0) overwrite(log, somePage(log, random) * PAGE, PAGE, random);
  },
  /** The disk said that it had written a page, and had not. */
  stale({ record, before }, random) {
    const at = somePage(before, random) * PAGE;
    before.copy(record, at, at, at + PAGE);
  },
  cut(files, random) {
    const pages = Math.ceil(files.record.length / PAGE - random() * 20);
    files.record = files.record.subarray(0, pages * PAGE);
  },
};

const WORK_PAGES = `
  SELECT pageno FROM dbstat
  WHERE pagetype = 'leaf' AND name IN
    ('command', 'command_member', 'work_step', 'action', 'attempt', 'venue_order', 'item')
`;

/** Kills whoever has the record open, and spoils one to five places of what is left. */
function killAndSpoil(raw: Database, before: Buffer, way: string, random: Random): void {
  const path = raw.name;
  const read = (file: string) => (existsSync(file) ? readFileSync(file) : Buffer.alloc(0));
  const ofWork = raw.prepare<[], number>(WORK_PAGES).pluck().all();
  const files = { record: read(path), log: read(`${path}-wal`), before, ofWork };
  raw.close();
  for (let place = 0; place < 1 + Math.floor(random() * 5); place += 1) WAYS[way]?.(files, random);
  writeFileSync(path, files.record);
  if (files.log.length > 0) writeFileSync(`${path}-wal`, files.log);
  rmSync(`${path}-shm`, { force: true });
}

function isStillSpoilt(raw: Database): boolean {
  try {
    return raw.pragma('quick_check', { simple: true }) !== 'ok';
  } catch {
    return true;
  }
}

function trader(name: string, index: number) {
  const id = (item: number) => String((index + 1) * 100_000 + item);
  const items = Array.from({ length: ITEMS }, (_, item) => rifle(id(item)));
  return steamAccount(name, index + 1, { items: [...items, steamItem(id(90), STORAGE_UNIT)] });
}

async function play(seed: number, way: string): Promise<{ faults: string[]; news: string }> {
  const { random } = new Dice(seed);
  const rig = new EngineRig(NAMES.map(trader));
  const path = join(rig.folder, 'trading.sqlite');
  const { market } = rig.world;
  let serial = 0;
  const commandId = () => `00000000-0000-4000-8000-${String(++serial).padStart(12, '0')}`;
  const lookAtAll = async () => {
    for (const name of NAMES) for (const { id } of market.waiting(name)) market.confirm(name, id);
    await rig.during(rig.send({ type: 'refresh.now', accountIds: NAMES }), HOUR_MS).catch(() => {});
  };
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
    rig.database.raw.pragma('wal_checkpoint');
    const before = readFileSync(path);
    await lookAtAll();
    const isAtWork = seed % 4 === 0;
    if (isAtWork) {
      for (const name of NAMES) ask(name, 1);
      await rig.clock.forward(random() ** 2 * 20_000);
    }
    killAndSpoil(rig.database.raw, before, way, random);
    // What was ordered last has been bought by the time the desk is back.
    for (const name of NAMES) {
      for (const { id } of market.buyOrders(name)) if (random() < 0.5) market.sellerFills(name, id);
    }
    await openAnew(false);
    for (let look = 0; look < 4; look += 1) {
      await rig.clock.forward(HOUR_MS / 2);
      await lookAtAll();
      if (isDamaged) await openAnew(true);
    }

    // Some day somebody needs the pages that nobody has read yet.
    if (isStillSpoilt(rig.database.raw)) {
      await openAnew(true);
      await lookAtAll();
      await rig.clock.forward(HOUR_MS);
      await lookAtAll();
    }

    const faults = faultsOf(rig.database);
    const open = rig.database.raw
      .prepare("SELECT id FROM work_step WHERE state NOT IN ('DONE', 'FAILED', 'STOPPED')")
      .all();
    if (open.length > 0) faults.push(`${open.length} hops have not ended after two hours`);
    const twice = NAMES.flatMap((name) => {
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
    return { faults: [...faults, ...twice], news };
  } finally {
    rig.close();
  }
}

const [records = 200, firstSeed = Date.now() % 1_000_000] = process.argv.slice(2, 4).map(Number);
const ways = process.argv[4] ? [process.argv[4]] : Object.keys(WAYS);
const told = new Map<string, number>();
let failed = 0;
for (let seed = firstSeed; seed < firstSeed + records; seed += 1) {
  const way = ways[Math.floor(seed / 4) % ways.length] ?? '';
  const { faults, news } = await play(seed, way).catch((error) => ({
    faults: [`does not open: ${error.stack}`],
    news: '',
  }));
  const kind = news.replace(/The damaged file.*/, '').trim();
  told.set(kind, (told.get(kind) ?? 0) + 1);
  const played = seed - firstSeed + 1;
  if (played % 20 === 0) console.log(`${played} records, ${failed} faults`);
  if (faults.length === 0) continue;
  failed += 1;
  console.error(`With seed ${seed}, spoilt by ${way}:`, faults, kind);
}
for (const [news, times] of told) console.log(`${times} × ${news}`);
if (failed > 0) process.exit(1);
console.log(`${records} spoilt records: all opened, and nothing was listed or bought twice.`);
