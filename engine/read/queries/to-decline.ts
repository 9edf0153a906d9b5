import { sql } from '#engine/db/sql.ts';
import { isTakenOffSql } from '#engine/db/work/member-state.ts';

/**
 * Whether a `listing` that Steam still holds back is to be declined. Confirmed, it would be for sale
 * though its seller has had it taken off, or in other money than its price was meant in, as after a move
 * to another country, or although its request was taken back when Steam had said that it put it off.
 */
export const isToDeclineSql = sql`
  (${isTakenOffSql} OR EXISTS (
    SELECT 1 FROM action AS request
    WHERE request.id = listing.action_id
      AND request.params_json ->> '$.currency' <> listing.currency
  ) OR EXISTS (
    SELECT 1 FROM work_step AS given_up
    WHERE given_up.action_id = listing.action_id AND given_up.state IN ('FAILED', 'STOPPED')
  ))
`;
