import type { Database } from 'better-sqlite3';
import { addColumnIfMissing } from './tables.ts';
import { tellCharmPatternsApart } from './upgrades/charm-patterns.ts';
import { quoteNameTags } from './upgrades/name-tags.ts';
import { allowNewStepKinds, bringIntoOneModel } from './upgrades/one-model.ts';
import { tellSlabsApart } from './upgrades/slabs.ts';
import { foldStacksIntoItems } from './upgrades/stacks.ts';

/**
 * One step from an older form of the record to the next. It runs inside a transaction. Tables that an
 * old record lacks are made in their present form before the first step, so each step leaves a table
 * of the present form as it is. Indexes are made anew after the last one.
 */
export interface Migration {
  version: number;
  name: string;
  up(raw: Database): void;
  /** For a step that rebuilds a table others refer to: enforced, its drop would take their rows. */
  foreignKeysOff?: true;
}

/** Whatever these once changed, a later step replaces it, and no record stops in between. */
const replacedLater = (): void => {};

const READ = 'INTEGER REFERENCES observation(id)';

export const migrations: readonly Migration[] = [
  {
    version: 2,
    name: 'action.params_json',
    up: (raw) => addColumnIfMissing(raw, 'action', 'params_json', 'TEXT'),
  },
  {
    version: 3,
    name: 'observation scope, item location proof, action resolution, goal authority',
    up(raw) {
      addColumnIfMissing(raw, 'observation', 'scope_kind', 'TEXT');
      addColumnIfMissing(raw, 'observation', 'scope_id', 'TEXT');
      addColumnIfMissing(raw, 'item', 'location_obs', READ);
      addColumnIfMissing(raw, 'item', 'location_generation', 'INTEGER');
      addColumnIfMissing(raw, 'action', 'resolved_by_obs', READ);
      addColumnIfMissing(raw, 'action', 'resolution', 'TEXT');
      addColumnIfMissing(raw, 'desired_state', 'authority', "TEXT NOT NULL DEFAULT 'HUMAN'");
      for (const column of ['suspended_reason', 'suspended_at', 'blocked_until', 'expires_at']) {
        addColumnIfMissing(raw, 'desired_state', column, 'TEXT');
      }
    },
  },
  {
    version: 5,
    name: 'publication, selection manifests and bounded-read columns',
    up(raw) {
      addColumnIfMissing(raw, 'item', 'row_generation', 'INTEGER NOT NULL DEFAULT 0');
      addColumnIfMissing(raw, 'command', 'preparing', 'INTEGER NOT NULL DEFAULT 0');
      addColumnIfMissing(raw, 'command', 'manifest_token', 'TEXT');
      addColumnIfMissing(raw, 'command', 'observed_completed', 'INTEGER NOT NULL DEFAULT 0');
    },
  },
  {
    version: 6,
    name: 'durable chunked command inputs',
    up: (raw) => addColumnIfMissing(raw, 'command_member', 'input_json', 'TEXT'),
  },
  {
    version: 8,
    name: 'acquisition records an evidenced amount separately from the order limit',
    up: replacedLater,
  },
  {
    version: 10,
    name: 'owned-account transfer evidence and send provenance',
    up: (raw) => addColumnIfMissing(raw, 'trade_offer', 'message', 'TEXT'),
  },
  {
    version: 13,
    name: 'the catalogue leaves the trading database',
    up: (raw) => raw.exec('DROP TABLE IF EXISTS catalogue_cache'),
  },
  { version: 14, name: 'the identity key gains its kit field', up: replacedLater },
  {
    version: 15,
    name: 'the kit field is stored, not just reserved',
    up: (raw) => addColumnIfMissing(raw, 'item', 'kit', "TEXT NOT NULL DEFAULT ''"),
  },
  {
    version: 16,
    name: 'a storage unit label carries its proof',
    up: (raw) => addColumnIfMissing(raw, 'storage_unit', 'label_obs', READ),
  },
  { version: 17, name: 'the ledger can post an in-game store purchase', up: replacedLater },
  {
    version: 18,
    name: 'the staging backup tables gain the kit column their originals already have',
    up: replacedLater,
  },
  {
    version: 20,
    name: 'account persona name and avatar hash',
    up(raw) {
      addColumnIfMissing(raw, 'account', 'persona_name', 'TEXT');
      addColumnIfMissing(raw, 'account', 'avatar_hash', 'TEXT');
      addColumnIfMissing(raw, 'account', 'persona_obs', 'INTEGER');
    },
  },
  {
    version: 21,
    name: 'a transfer batch names the retrievals it must prove before its send',
    up: (raw) =>
      addColumnIfMissing(
        raw,
        'transfer_batch',
        'retrieve_action_ids_json',
        "TEXT NOT NULL DEFAULT '[]'",
      ),
  },
  {
    version: 23,
    name: 'a CSFloat listing can start in a storage unit',
    up(raw) {
      addColumnIfMissing(raw, 'csfloat_operation', 'retrieve_action_id', 'TEXT');
      addColumnIfMissing(raw, 'csfloat_operation', 'loose_obs', 'INTEGER');
      addColumnIfMissing(raw, 'csfloat_operation', 'visibility_deadline_at', 'TEXT');
    },
  },
  {
    version: 24,
    name: 'a CSFloat operation can be about a buy order',
    up(raw) {
      addColumnIfMissing(raw, 'csfloat_operation', 'order_id', 'TEXT');
      addColumnIfMissing(raw, 'csfloat_operation', 'quantity', 'INTEGER');
    },
  },
  {
    version: 25,
    name: 'one item row per unit: handles fold into item; lineage, accessories, attributes, marketable',
    up: foldStacksIntoItems,
  },
  {
    version: 27,
    name: 'an accepted offer keeps the date Steam settles it: the end of its reversal period',
    up: (raw) => addColumnIfMissing(raw, 'trade_offer', 'settlement_date', 'TEXT'),
  },
  {
    version: 28,
    name: 'a listed item is in the inventory: MARKET is no longer a location',
    up: (raw) =>
      raw.exec(`
        UPDATE item SET
          location = 'MAIN', casket_id = NULL, location_obs = NULL, location_generation = NULL
        WHERE location = 'MARKET'
      `),
  },
  {
    version: 29,
    name: 'one table per thing: a work step carries a hop, an action carries a goal or a step, a command may be a draft',
    foreignKeysOff: true,
    up: bringIntoOneModel,
  },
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
      allowNewStepKinds(raw);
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
    up: allowNewStepKinds,
  },
  {
    version: 34,
    name: "a Steam listing's price changes in place",
    foreignKeysOff: true,
    up(raw) {
      // Until now a reprice took the listing down and listed again, which is what RELIST means
      // from here on.
      raw.exec("UPDATE command SET kind = 'RELIST' WHERE kind = 'REPRICE'");
      allowNewStepKinds(raw);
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
  {
    version: 37,
    name: "prices in the steps of their wallet, a venue's own words, a slab by its sticker",
    up(raw) {
      addColumnIfMissing(raw, 'wallet_snapshot', 'currency_increment_cents', 'INTEGER');
      addColumnIfMissing(raw, 'attempt', 'said', 'TEXT');
      tellSlabsApart(raw);
    },
  },
  {
    version: 38,
    name: 'name tags and charm patterns in the keys of items, why nothing can have come of a send',
    up(raw) {
      quoteNameTags(raw);
      tellCharmPatternsApart(raw);
      addColumnIfMissing(raw, 'attempt', 'came_to_nothing', 'TEXT');
      raw.exec(`
        UPDATE attempt SET came_to_nothing = response_ref ->> '$.cameToNothing'
        WHERE instr(response_ref, '"cameToNothing"') > 0 AND json_valid(response_ref)
      `);
    },
  },
  {
    version: 39,
    name: 'the highest price a wallet read learned',
    up: (raw) => addColumnIfMissing(raw, 'wallet_snapshot', 'trade_max_cents', 'INTEGER'),
  },
];
