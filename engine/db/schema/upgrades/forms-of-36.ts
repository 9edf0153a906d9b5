import { type Sql, sql } from '../../sql.ts';

/**
 * The tables that upgrades rebuild, as version 36 had them. Later steps bring them from there into
 * the present form, so nothing here ever changes.
 */
export const formsOf36: Sql = sql`
CREATE TABLE IF NOT EXISTS item (
  local_id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  def_index INTEGER NOT NULL,
  paint_index INTEGER,
  paint_wear REAL,
  paint_seed INTEGER,
  quality INTEGER NOT NULL,
  stable_key TEXT NOT NULL,
  asset_id TEXT,
  location TEXT NOT NULL CHECK(location IN ('MAIN', 'CASKET', 'MISSING')),
  casket_id TEXT,
  tradable_after TEXT,
  trade_protected_until TEXT,
  first_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  last_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  location_obs INTEGER REFERENCES observation(id),
  location_generation INTEGER,
  kit TEXT NOT NULL DEFAULT '',
  unit_kind TEXT NOT NULL DEFAULT 'individual',
  group_key TEXT NOT NULL DEFAULT '',
  quantity INTEGER NOT NULL DEFAULT 1,
  reserved_command TEXT,
  attributes_json TEXT NOT NULL DEFAULT '{}',
  end_reason TEXT
);

CREATE TABLE IF NOT EXISTS action (
  id TEXT PRIMARY KEY,
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  kind TEXT NOT NULL,
  target_id TEXT NOT NULL,
  desired_version INTEGER NOT NULL DEFAULT 0,
  desired_id TEXT REFERENCES desired_state(id),
  state TEXT NOT NULL CHECK(state IN ('READY', 'RUNNING', 'AWAITING_OBSERVATION', 'DONE', 'FAILED')),
  resource_key TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  error TEXT,
  params_json TEXT,
  resolved_by_obs INTEGER REFERENCES observation(id),
  resolution TEXT,
  step_id TEXT REFERENCES work_step(id),
  CHECK((step_id IS NULL) <> (desired_id IS NULL))
);

CREATE TABLE IF NOT EXISTS venue_order (
  account_id TEXT NOT NULL REFERENCES account(id),
  order_id TEXT NOT NULL,
  venue TEXT NOT NULL CHECK(venue IN ('steam', 'csfloat')),
  side TEXT NOT NULL CHECK(side IN ('SELL', 'BUY')),
  local_id TEXT REFERENCES item(local_id),
  asset_id TEXT,
  hash_name TEXT,
  venue_order_id TEXT,
  price_cents INTEGER,
  currency INTEGER,
  quantity INTEGER NOT NULL DEFAULT 1,
  filled INTEGER,
  state TEXT NOT NULL CHECK(state IN ('SUBMITTED', 'OPEN', 'OPEN_UNTRANSACTABLE', 'PENDING_EXTERNAL', 'UNEXPLAINED', 'QUARANTINED', 'ENDED_FILLED', 'ENDED_CANCELLED_BY_US', 'ENDED_CANCELLED_EXTERNALLY', 'ENDED_LAPSED', 'ENDED_EXPIRED', 'ENDED_VOIDED_BY_VENUE', 'ENDED_LOST', 'ENDED_NOT_APPLIED')),
  confidence TEXT NOT NULL DEFAULT 'unknown' CHECK(confidence IN ('proven', 'probable', 'asserted', 'unknown')),
  transactable_after TEXT,
  opened_at TEXT NOT NULL,
  first_seen_obs INTEGER REFERENCES observation(id),
  last_seen_obs INTEGER REFERENCES observation(id),
  gone_obs INTEGER REFERENCES observation(id),
  ended_at TEXT,
  end_reason TEXT,
  end_evidence INTEGER REFERENCES observation(id),
  action_id TEXT REFERENCES action(id),
  PRIMARY KEY(account_id, order_id)
);

CREATE TABLE IF NOT EXISTS command (
  id TEXT PRIMARY KEY,
  correlation_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  state TEXT NOT NULL CHECK(state IN ('DRAFT', 'REJECTED', 'ADMITTED', 'RUNNING', 'PARTIAL', 'COMPLETE', 'STOPPED')),
  reject_reason TEXT,
  created_at TEXT NOT NULL,
  preparing INTEGER NOT NULL DEFAULT 0,
  manifest_token TEXT,
  observed_completed INTEGER NOT NULL DEFAULT 0,
  revision INTEGER NOT NULL DEFAULT 1,
  filter_json TEXT,
  authority TEXT NOT NULL DEFAULT 'HUMAN' CHECK(authority IN ('HUMAN', 'STRATEGY'))
);

CREATE TABLE IF NOT EXISTS command_member (
  command_id TEXT NOT NULL REFERENCES command(id) ON DELETE CASCADE,
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  local_id TEXT NOT NULL,
  stack_key TEXT,
  quantity INTEGER NOT NULL DEFAULT 1,
  destination TEXT,
  price_receive_cents INTEGER,
  state TEXT NOT NULL CHECK(state IN ('DRAFT', 'PREPARED', 'QUEUED', 'REJECTED', 'STOPPED', 'SOLD')),
  input_json TEXT,
  PRIMARY KEY(command_id, account_id, local_id)
);

CREATE TABLE IF NOT EXISTS work_step (
  id TEXT PRIMARY KEY,
  command_id TEXT NOT NULL REFERENCES command(id) ON DELETE CASCADE,
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  local_id TEXT,
  target_id TEXT,
  offer_id TEXT,
  ordinal INTEGER NOT NULL,
  kind TEXT NOT NULL CHECK(kind IN ('DELIST', 'LIST', 'RETRIEVE', 'STORE', 'BUY_ORDER_CREATE', 'BUY_ORDER_CANCEL', 'SEND', 'ACCEPT', 'CANCEL', 'CSFLOAT_CREATE', 'CSFLOAT_AWAIT_VENUE', 'CSFLOAT_REPRICE', 'CSFLOAT_CANCEL', 'CSFLOAT_ACCEPT', 'CSFLOAT_SEND', 'CSFLOAT_NOTIFY', 'CSFLOAT_CANNOT_DELIVER', 'CSFLOAT_BUY_ORDER_EDIT', 'CSFLOAT_BUY_ORDER_CANCEL', 'STORE_INIT', 'STORE_APPROVE', 'STORE_FINALIZE', 'STORE_CANCEL', 'CONFIRM', 'CSFLOAT_BUY_ORDER_CREATE', 'EDIT_PRICE')),
  state TEXT NOT NULL CHECK(state IN ('QUEUED', 'SENT', 'AWAITING_OBSERVATION', 'RETRYING', 'DONE', 'FAILED', 'STOPPED')),
  action_id TEXT REFERENCES action(id),
  desired_id TEXT REFERENCES desired_state(id),
  reason TEXT,
  params_json TEXT,
  observation_id INTEGER REFERENCES observation(id),
  deadline_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
) STRICT;

CREATE TABLE IF NOT EXISTS market_history (
  account_id TEXT NOT NULL REFERENCES account(id),
  event_id TEXT NOT NULL,
  listing_id TEXT,
  purchase_id TEXT,
  event_type INTEGER NOT NULL,
  occurred_at TEXT NOT NULL,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  hash_name TEXT,
  PRIMARY KEY(account_id, event_id)
);

CREATE TABLE IF NOT EXISTS trade_offer (
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  offer_id TEXT NOT NULL,
  trade_id TEXT,
  counterparty_steam_id64 TEXT NOT NULL,
  direction TEXT NOT NULL CHECK(direction IN ('SENT', 'RECEIVED')),
  state_code INTEGER NOT NULL,
  status TEXT NOT NULL CHECK(status IN ('INVALID', 'ACTIVE', 'ACCEPTED', 'COUNTERED', 'EXPIRED', 'CANCELLED', 'DECLINED', 'INVALID_ITEMS', 'PENDING_CONFIRMATION', 'CANCELLED_BY_SECOND_FACTOR', 'ESCROW', 'UNKNOWN')),
  confirmation_method INTEGER,
  escrow_until TEXT,
  expires_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  first_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  last_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  message TEXT,
  settlement_date TEXT,
  PRIMARY KEY(account_id, offer_id)
);

CREATE TABLE IF NOT EXISTS trade_status_event (
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  event_key TEXT NOT NULL,
  offer_id TEXT,
  trade_id TEXT,
  state_code INTEGER NOT NULL,
  status TEXT NOT NULL CHECK(status IN ('INVALID', 'ACTIVE', 'ACCEPTED', 'COUNTERED', 'EXPIRED', 'CANCELLED', 'DECLINED', 'INVALID_ITEMS', 'PENDING_CONFIRMATION', 'CANCELLED_BY_SECOND_FACTOR', 'ESCROW', 'UNKNOWN', 'PENDING', 'COMPLETE', 'FAILED', 'ROLLED_BACK', 'REVERSED')),
  occurred_at TEXT NOT NULL,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  PRIMARY KEY(account_id, event_key)
);

CREATE TABLE IF NOT EXISTS executed_trade (
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  trade_id TEXT NOT NULL,
  offer_id TEXT,
  counterparty_steam_id64 TEXT NOT NULL,
  status_code INTEGER NOT NULL,
  status TEXT NOT NULL CHECK(status IN ('PENDING', 'COMPLETE', 'FAILED', 'ROLLED_BACK', 'REVERSED', 'ESCROW', 'UNKNOWN')),
  initiated_at TEXT NOT NULL,
  updated_at TEXT,
  settled_at TEXT,
  reverses_trade_id TEXT,
  first_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  last_seen_obs INTEGER NOT NULL REFERENCES observation(id),
  PRIMARY KEY(account_id, trade_id)
);

CREATE TABLE IF NOT EXISTS economic_event (
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  source_key TEXT NOT NULL,
  kind TEXT NOT NULL CHECK(kind IN ('MARKET_SALE', 'BUY_ORDER_FILL', 'EXTERNAL_PURCHASE', 'TRADE_RECEIPT', 'TRADE_DISPOSAL', 'UNEXPLAINED_MOVEMENT', 'CORRECTION', 'STORE_PURCHASE')),
  occurred_at TEXT NOT NULL,
  quantity INTEGER NOT NULL CHECK(quantity >= 1),
  amount_cents INTEGER,
  fee_cents INTEGER,
  currency INTEGER,
  amount_basis TEXT NOT NULL CHECK(amount_basis IN ('EVIDENCED', 'UNKNOWN')),
  order_id TEXT,
  trade_id TEXT,
  offer_id TEXT,
  listing_id TEXT,
  corrects_source_key TEXT,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  recorded_at TEXT NOT NULL,
  PRIMARY KEY(account_id, source_key)
);

CREATE TABLE IF NOT EXISTS csfloat_account_status (
  account_id TEXT NOT NULL PRIMARY KEY REFERENCES account(id) ON DELETE CASCADE,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  observed_at TEXT NOT NULL,
  remote_steam_id TEXT NOT NULL,
  available_cents INTEGER,
  pending_cents INTEGER,
  flags_json TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS csfloat_account_standing (
  account_id TEXT NOT NULL PRIMARY KEY REFERENCES account(id) ON DELETE CASCADE,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  observed_at TEXT NOT NULL,
  standing TEXT NOT NULL,
  penalty_progress REAL,
  restrictions_json TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS csfloat_trade (
  account_id TEXT NOT NULL REFERENCES account(id) ON DELETE CASCADE,
  trade_id TEXT NOT NULL,
  listing_id TEXT NOT NULL,
  asset_id TEXT NOT NULL,
  local_id TEXT,
  state_word TEXT NOT NULL,
  seller_steam_id TEXT NOT NULL,
  data_json TEXT NOT NULL,
  observation_id INTEGER NOT NULL REFERENCES observation(id),
  offer_id TEXT,
  PRIMARY KEY(account_id, trade_id)
);
`;
