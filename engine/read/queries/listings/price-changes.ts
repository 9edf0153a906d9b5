import { isConfirmedByEmailSql } from '#engine/db/confirmations/way.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { feeTermsFor, latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import type { PendingPriceChange } from '#shared/answers/listings.ts';
import { buyerPaysFor } from '#shared/money/fees.ts';

const PENDING = sql`
  SELECT change.target_id AS listingId, change.params_json ->> '$.priceReceiveCents' AS receiveCents,
    change.params_json ->> '$.currency' AS currency, asked.finished_at AS askedAt,
    IIF(${isConfirmedByEmailSql(sql`action.id`, sql`action.account_id`)}, 'email', 'phone') AS confirmBy,
    action.resolution = 'DISCARD_SENT' AS isTakenBack
  FROM work_step AS change
  JOIN action ON action.id = change.action_id
  JOIN attempt AS asked ON asked.rowid = (
    SELECT MAX(attempt.rowid) FROM attempt WHERE attempt.action_id = action.id
  )
  WHERE change.account_id = ? AND change.kind = 'EDIT_PRICE' AND change.state IN ${openStepStatesSql}
    AND action.state = 'AWAITING_OBSERVATION'
    AND action.resolution IN ('AWAITING_CONFIRMATION', 'DISCARD_SENT')
    AND listingId IS NOT NULL AND receiveCents IS NOT NULL AND askedAt IS NOT NULL
`;

interface PendingRow {
  listingId: string;
  receiveCents: number;
  currency: number | null;
  askedAt: string;
  confirmBy: 'phone' | 'email';
  isTakenBack: 0 | 1;
}

/** By listing, the new price that waits for the seller to confirm it. */
export function pendingPriceChanges(
  record: RecordConnection,
  accountId: string,
): Map<string, PendingPriceChange> {
  const pending = record.statement<[string], PendingRow>(PENDING).all(accountId);
  if (pending.length === 0) return new Map();
  const wallet = latestWalletTerms(record, accountId);
  return new Map(
    pending.map(({ listingId, receiveCents, currency, askedAt, confirmBy, isTakenBack }) => [
      listingId,
      {
        receiveCents,
        buyerCents: buyerPaysFor('steam', receiveCents, feeTermsFor(wallet, askedAt, currency)),
        askedAt,
        confirmBy,
        ...(isTakenBack && { isTakenBack: true as const }),
      },
    ]),
  );
}
