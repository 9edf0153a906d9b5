import type { RecordConnection } from '../connection.ts';
import { openStepStatesSql } from '../schema/alphabets.ts';
import { sql } from '../sql.ts';

export interface OpenSend {
  account_id: string;
  destination_account_id: string;
  offer_id: string | null;
  /** When there was last news of it. */
  updated_at: string;
  /** The other account has taken the offer. */
  accepted: 0 | 1;
}

const STEAM_OFFER_ACCEPTED = sql`3`;

// Named account by account, the index leads to what is open, however much was ever sent.
const OPEN_SENDS = sql`
  SELECT send.account_id, detail.destination_account_id, send.offer_id, send.updated_at,
    EXISTS (
      SELECT 1 FROM trade_offer AS offer
      WHERE offer.account_id = send.account_id AND offer.offer_id = send.offer_id
        AND offer.state_code = ${STEAM_OFFER_ACCEPTED}
    ) AS accepted
  FROM work_step AS send INDEXED BY work_step_account_state
  JOIN transfer_detail AS detail ON detail.step_id = send.id
  WHERE send.kind = 'SEND'
    AND send.account_id IN (SELECT id FROM account)
    AND send.state IN ${openStepStatesSql}
    AND (send.account_id = @accountId OR detail.destination_account_id = @accountId)
`;

/** Transfers between own accounts that are under way from or to this one. */
export function openTransferSends(record: RecordConnection, accountId: string): OpenSend[] {
  return record.statement<[object], OpenSend>(OPEN_SENDS).all({ accountId });
}
