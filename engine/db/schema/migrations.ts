import type { Database } from 'better-sqlite3';
import { addColumnIfMissing, rebuildTable } from './tables.ts';

/** One step from an older form of the record to the next. It runs inside a transaction. */
export interface Migration {
  version: number;
  name: string;
  up(raw: Database): void;
  /** For a step that rebuilds a table others refer to: enforced, its drop would take their rows. */
  foreignKeysOff?: true;
}

/**
 * Versions that records have gone through and whose steps this build does not have. A record from
 * before the last of them is refused.
 */
export const closedVersions: readonly number[] = [
  2, 3, 5, 6, 8, 10, 13, 14, 15, 16, 17, 18, 20, 21, 23, 24, 25, 27, 28, 29,
];

const WORK_STEP_COLUMNS = [
  'id',
  'command_id',
  'account_id',
  'local_id',
  'target_id',
  'offer_id',
  'ordinal',
  'kind',
  'state',
  'action_id',
  'desired_id',
  'reason',
  'params_json',
  'observation_id',
  'deadline_at',
  'created_at',
  'updated_at',
];

const KINDS_OF_29 = `'DELIST', 'LIST', 'RETRIEVE', 'STORE', 'BUY_ORDER_CREATE', 'BUY_ORDER_CANCEL', 'SEND', 'ACCEPT', 'CANCEL', 'CSFLOAT_CREATE', 'CSFLOAT_AWAIT_VENUE', 'CSFLOAT_REPRICE', 'CSFLOAT_CANCEL', 'CSFLOAT_ACCEPT', 'CSFLOAT_SEND', 'CSFLOAT_NOTIFY', 'CSFLOAT_CANNOT_DELIVER', 'CSFLOAT_BUY_ORDER_EDIT', 'CSFLOAT_BUY_ORDER_CANCEL', 'STORE_INIT', 'STORE_APPROVE', 'STORE_FINALIZE', 'STORE_CANCEL'`;

/**
 * The form `work_step` had when a kind was added to it. Written out here, so that a later change of
 * the schema leaves the past as it was.
 */
function workStepAllowing(kinds: string): string {
  return `CREATE TABLE IF NOT EXISTS work_step (
  id TEXT PRIMARY KEY,
  command_id TEXT NOT NULL REFERENCES command(id) ON DELETE CASCADE,
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  local_id TEXT,
  target_id TEXT,
  offer_id TEXT,
  ordinal INTEGER NOT NULL,
  kind TEXT NOT NULL CHECK(kind IN (${kinds})),
  state TEXT NOT NULL CHECK(state IN ('QUEUED', 'SENT', 'AWAITING_OBSERVATION', 'RETRYING', 'DONE', 'FAILED', 'STOPPED')),
  action_id TEXT REFERENCES action(id),
  desired_id TEXT REFERENCES desired_state(id),
  reason TEXT,
  params_json TEXT,
  observation_id INTEGER REFERENCES observation(id),
  deadline_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;`;
}

function allowNewStepKind(raw: Database, kinds: string, newest: string): void {
  rebuildTable(raw, 'work_step', workStepAllowing(kinds), `'${newest}'`, WORK_STEP_COLUMNS);
}

const KINDS_OF_30 = `${KINDS_OF_29}, 'CONFIRM'`;
const KINDS_OF_32 = `${KINDS_OF_30}, 'CSFLOAT_BUY_ORDER_CREATE'`;
const KINDS_OF_34 = `${KINDS_OF_32}, 'EDIT_PRICE'`;

export const migrations: readonly Migration[] = [
  {
    version: 30,
    name: 'a command says whose it is; a confirmation is a hop',
    foreignKeysOff: true,
    up(raw) {
      addColumnIfMissing(
        raw,
        'command',
        'authority',
        "TEXT NOT NULL DEFAULT 'HUMAN' CHECK(authority IN ('HUMAN', 'STRATEGY'))",
      );
      allowNewStepKind(raw, KINDS_OF_30, 'CONFIRM');
    },
  },
  {
    version: 31,
    name: "an attempt keeps the venue's own wait",
    up: (raw) => addColumnIfMissing(raw, 'attempt', 'retry_after', 'TEXT'),
  },
  {
    version: 32,
    name: 'a CSFloat buy order can be placed',
    foreignKeysOff: true,
    up: (raw) => allowNewStepKind(raw, KINDS_OF_32, 'CSFLOAT_BUY_ORDER_CREATE'),
  },
  {
    version: 34,
    name: "a Steam listing's price changes in place",
    foreignKeysOff: true,
    up(raw) {
      // Until now a reprice took the listing down and listed again, which is what RELIST means
      // from here on.
      raw.exec("UPDATE command SET kind = 'RELIST' WHERE kind = 'REPRICE'");
      allowNewStepKind(raw, KINDS_OF_34, 'EDIT_PRICE');
      addColumnIfMissing(raw, 'steam_order', 'reprice_ready_at', 'TEXT');
      addColumnIfMissing(raw, 'steam_order', 'price_stated_at', 'TEXT');
    },
  },
  {
    version: 35,
    name: 'the price an answer stated, kept apart from when it stated it',
    up(raw) {
      addColumnIfMissing(raw, 'steam_order', 'price_stated_cents', 'INTEGER');
      raw.exec(`
        UPDATE steam_order SET price_stated_cents = (
          SELECT price_cents FROM venue_order
          WHERE venue_order.account_id = steam_order.account_id
            AND venue_order.order_id = steam_order.order_id
        )
        WHERE price_stated_at IS NOT NULL AND price_stated_cents IS NULL
      `);
    },
  },
  {
    version: 36,
    name: 'the market minimum a wallet read learned',
    up: (raw) => addColumnIfMissing(raw, 'wallet_snapshot', 'market_minimum_cents', 'INTEGER'),
  },
];
