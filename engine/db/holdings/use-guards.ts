import { account } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { connection } from '#engine/db/csfloat/connections.ts';
import { fresh } from '#engine/db/csfloat/freshness.ts';
import { unsettledContracts } from '#engine/db/csfloat/listings.ts';
import { csfloatOpenSaleSql, csfloatTradeSettledSql } from '#engine/db/csfloat/words.ts';
import { commitment } from '#engine/db/orders/orders.ts';
import { marketplaceProtection } from '#engine/db/protection.ts';
import { openStepStatesSql, type StepKind } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { itemByLocalId } from './items.ts';

/** What is about to be done with an item. */
export type ItemUse =
  'storage' | 'delist-to-store' | 'steam-list' | 'csfloat-list' | 'account-transfer' | 'transfer';

/** Commitments that a trader accepted when they asked to store an item. */
const consentWords = ['csfloat-listed', 'csfloat-owed', 'trade-pledged'] as const;
export type Consent = (typeof consentWords)[number];

export const csfloatDeliveryStepKinds: readonly StepKind[] = [
  'CSFLOAT_ACCEPT',
  'CSFLOAT_SEND',
  'CSFLOAT_NOTIFY',
  'CSFLOAT_CANNOT_DELIVER',
];

/** Why an item is not free for this use, in a sentence; null when it is free. */
export function itemUseRefusal(
  record: RecordConnection,
  accountId: string,
  localId: string,
  use: ItemUse,
  now: string,
  commandId = '',
  consent: readonly Consent[] = [],
): string | null {
  return (
    steamOrderRefusal(record, accountId, localId, use) ??
    csfloatCommitmentRefusal(record, accountId, localId, use, commandId, consent) ??
    staleCsfloatRead(record, accountId, use, now)?.refusal ??
    null
  );
}

function isStoragePurpose(use: ItemUse): boolean {
  return use === 'storage' || use === 'delist-to-store';
}

// Storing and transferring within the desk can be undone, so what CSFloat could not identify does
// not stand in their way. Promising the item to somebody else would be final.
function isReversible(use: ItemUse): boolean {
  return use === 'account-transfer' || isStoragePurpose(use);
}

function steamOrderRefusal(
  record: RecordConnection,
  accountId: string,
  localId: string,
  use: ItemUse,
): string | null {
  if (use !== 'storage' && use !== 'transfer' && use !== 'account-transfer') return null;
  const assetId = itemByLocalId(record, accountId, localId)?.asset_id ?? null;
  const order = commitment(record, accountId, localId, assetId, 'steam');
  if (!order) return null;
  return order.first_seen_obs !== null && order.gone_obs === null
    ? `Item is listed on the Steam market (listing ${order.venue_order_id}); delist it first`
    : 'Item has a Steam sell order no walk has explained yet; refresh the market first';
}

/** The read of CSFloat that is too old to tell whether an item is free for this use. */
export function staleCsfloatRead(
  record: RecordConnection,
  accountId: string,
  use: ItemUse,
  now: string,
): { surface: 'csfloat-stall' | 'csfloat-trades'; refusal: string } | null {
  if (isReversible(use) || !connection(record, accountId)) return null;
  if (use === 'steam-list' && !marketplaceProtection(record).preventDuplicates) return null;
  if (!fresh(record, accountId, 'csfloat-stall', now)) {
    return { surface: 'csfloat-stall', refusal: 'Refresh CSFloat listings before using this item' };
  }
  if (!fresh(record, accountId, 'csfloat-trades', now)) {
    return { surface: 'csfloat-trades', refusal: 'Refresh CSFloat sales before using this item' };
  }
  return null;
}

/** The part of the refusal that CSFloat is the reason for. */
export function csfloatCommitmentRefusal(
  record: RecordConnection,
  accountId: string,
  localId: string,
  use: ItemUse,
  commandId = '',
  consent: readonly Consent[] = [],
): string | null {
  const assetId = itemByLocalId(record, accountId, localId)?.asset_id ?? '';
  const accepts = (claim: Consent) => isStoragePurpose(use) && consent.includes(claim);
  // Without the protection, an item may stand on both venues at once.
  const mayListTwice = use === 'steam-list' && !marketplaceProtection(record).preventDuplicates;

  const busy = openOperations(record, accountId, localId, assetId).some(
    (hop) =>
      hop.command_id !== commandId &&
      hop.id !== commandId &&
      !hop.id.startsWith(`${commandId}:`) &&
      !(mayListTwice && hop.command_kind === 'CSFLOAT_CREATE') &&
      !accepts(isDelivery(hop) ? 'csfloat-owed' : 'csfloat-listed'),
  );
  if (busy) return 'Item has an unresolved CSFloat operation';

  const own = ownTargets(record, commandId);
  if (!accepts('csfloat-owed')) {
    const owed = owedSales(record, accountId, localId, assetId, !isReversible(use)).find(
      (tradeId) => !own.trades.has(tradeId),
    );
    if (owed !== undefined) return `Item is owed to a CSFloat buyer (trade ${owed})`;
  }

  const listing = unsettledContracts(record, accountId, localId, assetId, !isReversible(use)).find(
    (row) =>
      !own.listings.has(row.listing_id) &&
      !(mayListTwice && row.state === 'listed') &&
      !accepts(row.state === 'listed' ? 'csfloat-listed' : 'csfloat-owed'),
  );
  if (!listing) return null;
  return listing.local_id === null
    ? `CSFloat listing ${listing.listing_id} has unresolved item identity`
    : `Item is committed to CSFloat listing ${listing.listing_id} (${listing.state})`;
}

const OPEN_OPERATIONS = sql`
  SELECT hop.id, hop.command_id, hop.kind, command.kind AS command_kind, hop.local_id,
    json_extract(hop.params_json, '$.assetId') AS asset_id
  FROM work_step AS hop INDEXED BY work_step_account_state
  JOIN command ON command.id = hop.command_id
  WHERE hop.account_id = ? AND hop.state IN ${openStepStatesSql} AND command.kind GLOB 'CSFLOAT_*'
`;

interface Operation {
  id: string;
  command_id: string;
  kind: StepKind;
  command_kind: string;
  local_id: string | null;
  asset_id: string | null;
}

function openOperations(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
): Operation[] {
  return record
    .statement<string[], Operation>(sql`${OPEN_OPERATIONS} AND (
      hop.local_id = ? OR json_extract(hop.params_json, '$.assetId') = ?
    )`)
    .all(accountId, localId, assetId);
}

function isDelivery(hop: { kind: StepKind }): boolean {
  return csfloatDeliveryStepKinds.includes(hop.kind);
}

const OWN_HOPS = sql`
  SELECT kind, target_id, json_extract(params_json, '$.tradeId') AS trade_id,
    json_extract(params_json, '$.listingId') AS listing_id
  FROM work_step WHERE command_id = @commandId OR id = @commandId
`;

interface OwnHop {
  kind: StepKind;
  target_id: string | null;
  trade_id: string | null;
  listing_id: string | null;
}

/** The sales and listings that a command itself deals with: they cannot stand in its own way. */
function ownTargets(
  record: RecordConnection,
  commandId: string,
): { trades: Set<string | null>; listings: Set<string | null> } {
  const hops =
    commandId === '' ? [] : record.statement<[object], OwnHop>(OWN_HOPS).all({ commandId });
  const targets = (delivery: boolean) =>
    hops.filter((hop) => isDelivery(hop) === delivery).map((hop) => hop.target_id);
  return {
    trades: new Set([...targets(true), ...hops.map((hop) => hop.trade_id)]),
    listings: new Set([...targets(false), ...hops.map((hop) => hop.listing_id)]),
  };
}

const OWED_SALES = sql`
  SELECT trade_id FROM csfloat_trade INDEXED BY csfloat_trade_open
  WHERE account_id = @accountId AND ${csfloatOpenSaleSql} AND seller_steam_id = @sellerSteamId AND (
    asset_id = @assetId OR local_id = @localId
    OR (@orUnidentified AND local_id IS NULL AND NOT ${csfloatTradeSettledSql})
  )
  ORDER BY trade_id
`;

function owedSales(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
  orUnidentified: boolean,
): string[] {
  const sellerSteamId = account(record, accountId)?.steam_id64 ?? null;
  return record
    .statement<[object], string>(OWED_SALES)
    .pluck()
    .all({
      accountId,
      sellerSteamId,
      localId,
      assetId,
      orUnidentified: orUnidentified ? 1 : 0,
    });
}
