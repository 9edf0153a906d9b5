import { type Sql, sql } from '#engine/db/sql.ts';

/** Whether the link that confirms what an action has asked of Steam was sent by e-mail, and not to the phone. */
export const isConfirmedByEmailSql = (actionId: Sql): Sql => sql`
  COALESCE((
    SELECT asked.response_ref ->> '$.needs_email_confirmation'
      AND NOT COALESCE(asked.response_ref ->> '$.needs_mobile_confirmation', 0)
    FROM attempt AS asked WHERE asked.action_id = ${actionId} ORDER BY asked.rowid DESC LIMIT 1
  ), 0)
`;
