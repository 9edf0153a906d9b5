import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/** A column of the hop that first sent the `offer`. */
export const sendingHopSql = (column: Sql): Sql => sql`
  SELECT ${column} FROM work_step AS hop INDEXED BY work_step_offer
  WHERE hop.account_id = offer.account_id AND hop.offer_id = offer.offer_id
    AND hop.kind IN ('SEND', 'CSFLOAT_SEND')
  ORDER BY hop.created_at, hop.id LIMIT 1
`;

/** Whether the `offer` is being cancelled. Steam may not have heard so. */
export const isOfferTakenBackSql = sql`
  EXISTS (
    SELECT 1 FROM work_step AS cancel INDEXED BY work_step_offer
    WHERE cancel.account_id = offer.account_id AND cancel.offer_id = offer.offer_id
      AND cancel.kind = 'CANCEL' AND cancel.state IN ${openStepStatesSql}
  )
`;
