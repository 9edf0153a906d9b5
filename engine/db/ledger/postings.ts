import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { LedgerKind } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';

interface LedgerPosting {
  accountId: string;
  /** Names the outside fact, so that a walk which sees it again posts nothing new. */
  sourceKey: string;
  kind: LedgerKind;
  occurredAt: string;
  quantity: number;
  amountCents?: number | null;
  feeCents?: number | null;
  currency?: number | null;
  orderId?: string | null;
  tradeId?: string | null;
  offerId?: string | null;
  listingId?: string | null;
  correctsSourceKey?: string | null;
  observationId: number;
}

interface LedgerRow {
  account_id: string;
  source_key: string;
  kind: LedgerKind;
  occurred_at: string;
  quantity: number;
  amount_cents: number | null;
  fee_cents: number | null;
  currency: number | null;
  amount_basis: 'EVIDENCED' | 'UNKNOWN';
  order_id: string | null;
  trade_id: string | null;
  offer_id: string | null;
  listing_id: string | null;
  corrects_source_key: string | null;
  observation_id: number;
  recorded_at: string;
}

const ADD_POSTING = sql`
  INSERT INTO economic_event (
    account_id, source_key, kind, occurred_at, quantity, amount_cents, fee_cents, currency,
    amount_basis, order_id, trade_id, offer_id, listing_id, corrects_source_key, observation_id,
    recorded_at
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (account_id, source_key) DO NOTHING
`;

/** Posts a fact once: the first posting stands, whatever a later one says. */
export function postEconomicEvent(
  record: RecordConnection,
  posting: LedgerPosting,
  now: string,
): boolean {
  if (!Number.isSafeInteger(posting.quantity) || posting.quantity < 1) {
    throw new Error('Ledger quantity must be a positive integer');
  }
  const amountCents = posting.amountCents ?? null;
  if (amountCents !== null) requireMinorUnits(amountCents);
  return record.transaction(() => {
    const added = record
      .statement(ADD_POSTING)
      .run(
        posting.accountId,
        posting.sourceKey,
        posting.kind,
        posting.occurredAt,
        posting.quantity,
        amountCents,
        posting.feeCents ?? null,
        posting.currency ?? null,
        amountCents === null ? 'UNKNOWN' : 'EVIDENCED',
        posting.orderId ?? null,
        posting.tradeId ?? null,
        posting.offerId ?? null,
        posting.listingId ?? null,
        posting.correctsSourceKey ?? null,
        posting.observationId,
        now,
      );
    if (added.changes === 0) return false;
    touch(record, posting.accountId, 'economic_event');
    return true;
  });
}

const EVIDENCE_AMOUNT = sql`
  UPDATE economic_event
  SET amount_cents = COALESCE(amount_cents, @amountCents),
    fee_cents = COALESCE(@feeCents, fee_cents), currency = COALESCE(@currency, currency),
    amount_basis = 'EVIDENCED', observation_id = @observationId
  WHERE account_id = @accountId AND source_key = @sourceKey
    AND (amount_basis = 'UNKNOWN' OR (fee_cents IS NULL AND @feeCents IS NOT NULL))
`;

/**
 * Gives a posting the amount or the fee that it was first written without. Evidence, once given, is never
 * changed.
 */
export function evidenceEconomicAmount(
  record: RecordConnection,
  evidence: {
    accountId: string;
    sourceKey: string;
    amountCents: number;
    feeCents?: number | null;
    currency?: number | null;
    observationId: number;
  },
): boolean {
  requireMinorUnits(evidence.amountCents);
  return record.transaction(() => {
    const changed = record
      .statement<[object]>(EVIDENCE_AMOUNT)
      .run({ feeCents: null, currency: null, ...evidence });
    if (changed.changes === 0) return false;
    touch(record, evidence.accountId, 'economic_event');
    return true;
  });
}

function requireMinorUnits(amountCents: number): void {
  if (!Number.isSafeInteger(amountCents)) {
    throw new Error('Ledger amount must be integer minor units');
  }
}

const POSTING = sql`SELECT * FROM economic_event WHERE account_id = ? AND source_key = ?`;

export function economicEvent(
  record: RecordConnection,
  accountId: string,
  sourceKey: string,
): LedgerRow | undefined {
  return record.statement<[string, string], LedgerRow>(POSTING).get(accountId, sourceKey);
}

const POSTINGS = sql`
  SELECT * FROM economic_event WHERE account_id = ? ORDER BY occurred_at, source_key
`;

export function economicEvents(record: RecordConnection, accountId: string): LedgerRow[] {
  return record.statement<[string], LedgerRow>(POSTINGS).all(accountId);
}

const LAST_UNEXPLAINED = sql`
  SELECT source_key FROM economic_event AS movement INDEXED BY economic_event_order
  WHERE account_id = ? AND order_id = ? AND kind = 'UNEXPLAINED_MOVEMENT'
    AND NOT EXISTS (
      SELECT 1 FROM economic_event INDEXED BY economic_event_order
      WHERE account_id = movement.account_id AND order_id = movement.order_id
        AND corrects_source_key = movement.source_key
    )
  ORDER BY recorded_at DESC, source_key DESC LIMIT 1
`;

/** The source key of the posting that last said that nothing explains an order's end, unless corrected. */
export function lastUnexplainedMovement(
  record: RecordConnection,
  accountId: string,
  orderId: string,
): string | undefined {
  return record
    .statement<[string, string], string>(LAST_UNEXPLAINED)
    .pluck()
    .get(accountId, orderId);
}
