import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/**
 * Whether the link that confirms what an action has asked of Steam was sent by e-mail, and not to the
 * phone. For a new price Steam tells the way by a number, of which 2 is the phone.
 */
export const isConfirmedByEmailSql = (actionId: Sql): Sql => sql`
  COALESCE((
    SELECT CASE
      WHEN NOT json_valid(asked.response_ref) THEN 0
      WHEN asked.response_ref ->> '$.body.data.bRequiresConfirmation'
      THEN asked.response_ref ->> '$.body.data.eConfirmationMethod' IS NOT 2
      ELSE asked.response_ref ->> '$.needs_email_confirmation'
        AND NOT COALESCE(asked.response_ref ->> '$.needs_mobile_confirmation', 0)
    END
    FROM attempt AS asked WHERE asked.action_id = ${actionId} ORDER BY asked.rowid DESC LIMIT 1
  ), 0)
`;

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
