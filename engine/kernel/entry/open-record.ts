import { existsSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { TradingDatabase } from '#engine/db/database.ts';
import { isLogBroken } from '#engine/db/rescue/log.ts';
import { mayLackWork } from '#engine/db/rescue/losses.ts';
import type { Stopped } from '#engine/db/rescue/open-work.ts';
import {
  forgetUnfinished,
  type Rescue,
  rescueRecord,
  takeSaved,
} from '#engine/db/rescue/rescue.ts';
import { countStart, setAsideLogOfNewer } from '#engine/db/rescue/starts.ts';
import { makingRoom, newestBackup, SchemaBackupError } from '#engine/db/schema/backups.ts';
import { isUpgradeDue, SchemaNewerThanAppError } from '#engine/db/schema/install.ts';
import { errorText, isDamagedDatabase } from '#shared/errors.ts';

/** The record stays shut, for a reason that the window has to tell. */
export class RecordRefused extends Error {}

export interface Teller {
  opening(doing: string): void;
  news(title: string, text: string): void;
}

/**
 * Opens the trading record. Of one that is damaged it saves what can be read, and in one that is an
 * earlier copy it stops what waited to be sent.
 */
export async function openTradingRecord(
  path: string,
  now: () => string,
  tell: Teller,
  isKnownDamaged: boolean,
): Promise<TradingDatabase> {
  let isDamageMet = false;
  try {
    const keptAs = takeSaved(path, now());
    if (keptAs !== undefined) tell.news(DAMAGED, `${FINISHED_LATER} ${keptText(keptAs)}`);
    tellMissing(path, tell);
    forgetUnfinished(path);
    setAsideLogOfNewer(path);
    isDamageMet = isLogBroken(`${path}-wal`);
    if (!isDamageMet && isUpgradeDue(path)) {
      tell.opening('Upgrading your record');
      // The upgrade holds this thread, and with it what is still to be told.
      await turn();
    }
    if (!isKnownDamaged && !isDamageMet) return open(path, now, tell);
  } catch (error) {
    if (!isDamage(error)) throw refused(path, error);
    isDamageMet = true;
  }
  tell.opening('Saving what can be read of your record');
  await turn();
  try {
    const rescue = rescueRecord(path, now);
    const database = open(path, now, tell);
    tell.news(DAMAGED, newsOf(rescue));
    return database;
  } catch (error) {
    const database = isDamageMet ? undefined : openAsItIs(path, now, tell);
    if (database === undefined) throw refused(path, error);
    tell.news(
      DAMAGED,
      `What can be read of it could not be copied: ${errorText(error)} Until that can be done, Kestrova works with the record as it is, and some of what it holds may be missing from the lists.`,
    );
    return database;
  }
}

/** A disk or a program that syncs files may have lost the record, where it was before an upgrade. */
function tellMissing(path: string, tell: Teller): void {
  const backup = newestBackup(backupsOf(path));
  if (backup === undefined || (existsSync(path) && statSync(path).size > 0)) return;
  tell.news(
    'Your trading record was missing',
    `Kestrova found no record and has begun a new one. An older copy is kept as ${backup} in the folder "backups" beside it. To go on with that, close Kestrova and move it to ${path}.`,
  );
}

/** Nothing may go out at the prices of weeks ago because somebody has put an old copy in place. */
function tellPutBack(database: TradingDatabase, tell: Teller): void {
  const stopped = countStart(database);
  if (stopped === undefined || database.listAccounts().length === 0) return;
  tell.news(
    'Your trading record is an earlier copy',
    `It took the place of a newer one, and Kestrova reads again what Steam and CSFloat show. ${stoppedText(stopped)}${LOOK_FIRST}`,
  );
}

const backupsOf = (path: string) => join(dirname(path), 'backups');

/** Even a record that nothing is written to has files beside it, for which a full disk has no room. */
function open(path: string, now: () => string, tell: Teller): TradingDatabase {
  return makingRoom(backupsOf(path), () => {
    const database = new TradingDatabase(path, now);
    try {
      tellPutBack(database, tell);
      return database;
    } catch (error) {
      database.close();
      throw error;
    }
  });
}

/** A record whose damage was met at work has opened before, and may do so again. */
function openAsItIs(path: string, now: () => string, tell: Teller): TradingDatabase | undefined {
  try {
    return open(path, now, tell);
  } catch {
    return undefined;
  }
}

/** An upgrade and its backup say which of them failed, and have the damage as their cause. */
function isDamage(error: unknown): boolean {
  return isDamagedDatabase(error) || (error instanceof Error && isDamagedDatabase(error.cause));
}

function refused(path: string, error: unknown): RecordRefused {
  const saysAll = error instanceof SchemaNewerThanAppError || error instanceof SchemaBackupError;
  return new RecordRefused(
    saysAll ? error.message : `The trading record ${path} cannot be opened: ${errorText(error)}`,
  );
}

const LISTED = new Intl.ListFormat('en');

const KINDS: readonly (readonly [RegExp, string])[] = [
  [/^(item|storage_unit|asset_evidence)/, 'items'],
  [/_order$/, 'listings and buy orders'],
  [/^(trade_|executed_trade|csfloat_trade)/, 'trades'],
  [/^(economic_event|market_history)/, 'sales and purchases'],
  [/^(command|work_step|action|attempt|transfer_detail|store_line)/, 'work'],
];

/** What commands of a kind ask for, of one thing and of several. */
const ASKED: readonly (readonly [RegExp, string, string])[] = [
  [/^(LIST|RELIST|CSFLOAT_CREATE)$/, 'listing', 'listings'],
  [/REPRICE$/, 'new price', 'new prices'],
  [/BUY_ORDER_CREATE$/, 'buy order', 'buy orders'],
  [/^ACCOUNT_TRANSFER$/, 'transfer between accounts', 'transfers between accounts'],
  [/^(STORE|RETRIEVE|TRANSFER|DELIST_TO_STORE)$/, 'move of an item', 'moves of items'],
  [/^DELIST$|CANCEL$/, 'cancellation', 'cancellations'],
  [/^CSFLOAT_DELIVER$/, 'delivery of a sale', 'deliveries of sales'],
  [/./, 'other change', 'other changes'],
];

function stoppedText(stopped: readonly Stopped[]): string {
  if (stopped.length === 0) return '';
  const counts = new Map<(typeof ASKED)[number], number>();
  for (const { kind, count } of stopped) {
    const asked = ASKED.find(([kinds]) => kinds.test(kind));
    if (asked) counts.set(asked, (counts.get(asked) ?? 0) + count);
  }
  const texts = [...counts].map(
    ([[, one, several], count]) => `${count.toLocaleString('en')} ${count === 1 ? one : several}`,
  );
  return `So that nothing is sent twice, this was stopped before it was sent: ${LISTED.format(texts)}. `;
}

const DAMAGED = 'A part of your trading record was damaged';
const LOOK_FIRST =
  'What was sent without an answer is not sent again. Look at what is listed, ordered and bought before you ask for anything of it once more.';
const FINISHED_LATER = `What could be read was saved. What had not been sent yet may have been stopped. ${LOOK_FIRST}`;
const keptText = (keptAs: string) =>
  `The damaged file is kept as ${keptAs}. Damage like this often comes from a failing disk.`;

function newsOf({ keptAs, tables, stopped }: Rescue): string {
  const kept = keptText(keptAs);
  if (tables.length === 0) return `All that it held was saved. ${kept}`;
  const kinds = KINDS.filter(([names]) => tables.some((table) => names.test(table)));
  const lost = kinds.length === 0 ? 'details' : LISTED.format(kinds.map(([, kind]) => kind));
  const work = mayLackWork(tables) ? `${stoppedText(stopped)}${LOOK_FIRST} ` : '';
  return `Some ${lost} could not be read, and all else was saved. What Steam and CSFloat still show is read again. ${work}${kept}`;
}
