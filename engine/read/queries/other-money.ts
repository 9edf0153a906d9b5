import { type Sql, sql } from '#engine/db/sql.ts';

/**
 * Whether a listing is in other money than its price was meant in, as after a move to another country.
 * One that Steam still holds back is to be declined then.
 */
export function isInOtherMoneySql(listing: Sql): Sql {
  return sql`
    EXISTS (
      SELECT 1 FROM action AS request
      WHERE request.id = ${listing}.action_id
        AND request.params_json ->> '$.currency' <> ${listing}.currency
    )
  `;
}
