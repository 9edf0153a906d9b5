import type { RecordConnection } from '../connection.ts';
import { addEvent } from '../reads/events.ts';
import { sql } from '../sql.ts';
import { setEndReason } from './places.ts';

// Steam gives a unit a new asset id with every trade, so the unit that arrives is a new row. The
// lineage says which row it was before.

const INSERT = sql`
  INSERT OR IGNORE INTO item_lineage (
    account_id, from_local_id, to_local_id, evidence, observation_id, created_at
  ) VALUES (?, ?, ?, ?, ?, ?)
`;

const VANISHED_TWINS = sql`
  SELECT local_id FROM item INDEXED BY item_stable_lookup
  WHERE account_id = ? AND stable_key = ? AND location = 'MISSING' AND local_id <> ?
  ORDER BY local_id
`;

/** Links a new unit to the one vanished unit of the account that looked exactly like it. */
export function linkFingerprint(
  record: RecordConnection,
  accountId: string,
  localId: string,
  stableKey: string,
  assetId: string,
  observationId: number,
  at: string,
): void {
  const twins = record
    .statement<[string, string, string], string>(VANISHED_TWINS)
    .pluck()
    .all(accountId, stableKey, localId);
  const [twin] = twins;
  if (twin === undefined) return;
  if (twins.length === 1) {
    record.statement(INSERT).run(accountId, twin, localId, 'fingerprint', observationId, at);
    return;
  }
  const event = { assetId, localId, stableKey, candidateLocalIds: twins };
  addEvent(record, accountId, 'ambiguous-fingerprint', event, at);
}

const GIVEN_UNIT = sql`
  SELECT account_id, local_id FROM item INDEXED BY item_asset_across_accounts
  WHERE asset_id = ? AND local_id <> ?
  LIMIT 1
`;

/** Links a unit to the one that a trade took away for it, on whichever account that was. */
function linkReceipt(
  record: RecordConnection,
  accountId: string,
  toLocalId: string,
  fromAssetId: string,
  observationId: number,
  at: string,
): void {
  const given = record
    .statement<[string, string], { account_id: string; local_id: string }>(GIVEN_UNIT)
    .get(fromAssetId, toLocalId);
  if (given === undefined) return;
  record
    .statement(INSERT)
    .run(accountId, given.local_id, toLocalId, 'trade-receipt', observationId, at);
  setEndReason(record, given.account_id, given.local_id, 'traded');
}

const GIVEN_FOR = sql`
  SELECT DISTINCT asset_id FROM trade_line INDEXED BY trade_line_new_asset WHERE new_asset_id = ?
`;

/** For a unit seen for the first time: the trade that names its asset may be known already. */
export function linkKnownReceipts(
  record: RecordConnection,
  accountId: string,
  localId: string,
  assetId: string,
  observationId: number,
  at: string,
): void {
  for (const given of record.statement<[string], string>(GIVEN_FOR).pluck().all(assetId)) {
    linkReceipt(record, accountId, localId, given, observationId, at);
  }
}

const HOLDERS = sql`
  SELECT account_id, local_id FROM item INDEXED BY item_asset_across_accounts WHERE asset_id = ?
`;

/** For a trade line that names the new asset: its unit may have been seen already. */
export function linkTradeLine(
  record: RecordConnection,
  fromAssetId: string,
  toAssetId: string,
  observationId: number,
  at: string,
): void {
  record.transaction(() => {
    const holders = record
      .statement<[string], { account_id: string; local_id: string }>(HOLDERS)
      .all(toAssetId);
    for (const { account_id, local_id } of holders) {
      linkReceipt(record, account_id, local_id, fromAssetId, observationId, at);
    }
  });
}

const TRADED_AWAY = sql`
  SELECT 1 FROM item_lineage INDEXED BY item_lineage_from
  WHERE from_local_id = ? AND evidence = 'trade-receipt' LIMIT 1
`;

export function wasTradedAway(record: RecordConnection, localId: string): boolean {
  return record.statement(TRADED_AWAY).get(localId) !== undefined;
}
