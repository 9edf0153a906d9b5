import type { RecordConnection } from '#engine/db/connection.ts';
import { addEvent } from '#engine/db/reads/events.ts';
import { type Sql, sql } from '#engine/db/sql.ts';

/**
 * Whether the link that confirms a request was sent by e-mail, and not to the phone; null where Steam's
 * stored answer names no way. For a new price it tells the way by a number, of which 2 is the phone.
 */
const answerNamesEmailSql = (answer: Sql): Sql => sql`
  CASE
    WHEN NOT json_valid(${answer}) THEN NULL
    WHEN ${answer} ->> '$.body.data.bRequiresConfirmation'
    THEN ${answer} ->> '$.body.data.eConfirmationMethod' IS NOT 2
    WHEN ${answer} ->> '$.needs_mobile_confirmation' THEN 0
    WHEN ${answer} ->> '$.needs_email_confirmation' THEN 1
  END
`;

/** The way that Steam last named to an account, as `answerNamesEmailSql` tells it. */
const lastNamedEmailSql = (accountId: Sql): Sql => sql`
  SELECT named.payload_json ->> '$.byEmail' FROM event AS named INDEXED BY event_kind
  WHERE named.account_id = ${accountId} AND named.kind = 'confirmation-way'
  ORDER BY named.at DESC LIMIT 1
`;

/**
 * Whether what an action has asked of Steam is confirmed by e-mail, and not on the phone. Where the
 * answer was lost, or something was asked in a browser, the way last named to the account tells.
 */
export const isConfirmedByEmailSql = (actionId: Sql, accountId: Sql): Sql => sql`
  COALESCE(
    (
      SELECT ${answerNamesEmailSql(sql`asked.response_ref`)}
      FROM attempt AS asked WHERE asked.action_id = ${actionId} ORDER BY asked.rowid DESC LIMIT 1
    ),
    (${lastNamedEmailSql(accountId)}),
    0
  )
`;

const BY_EMAIL = sql`
  SELECT ${isConfirmedByEmailSql(sql`request.actionId`, sql`request.accountId`)}
  FROM (SELECT ? AS accountId, ? AS actionId) AS request
`;

export function isConfirmedByEmail(
  record: RecordConnection,
  accountId: string,
  actionId: string | null,
): boolean {
  const isIt = record.statement<[string, string | null], 0 | 1>(BY_EMAIL).pluck();
  return isIt.get(accountId, actionId) === 1;
}

const IN_ANSWER = sql`SELECT ${answerNamesEmailSql(sql`answer`)} FROM (SELECT ? AS answer)`;

/** Keeps the way that Steam's stored answer names, if it names one. */
export function keepWayOfAnswer(
  record: RecordConnection,
  accountId: string,
  answer: string,
  at: string,
): void {
  const byEmail = record.statement<[string], 0 | 1 | null>(IN_ANSWER).pluck().get(answer) ?? null;
  if (byEmail !== null) keepConfirmationWay(record, accountId, byEmail === 1, at);
}

const LAST_NAMED = lastNamedEmailSql(sql`?`);

/** Keeps how Steam asks an account to confirm, where that is another way than before. */
export function keepConfirmationWay(
  record: RecordConnection,
  accountId: string,
  byEmail: boolean,
  at: string,
): void {
  const before = record.statement<[string], 0 | 1>(LAST_NAMED).pluck().get(accountId);
  if (before !== Number(byEmail)) {
    addEvent(record, accountId, 'confirmation-way', { byEmail }, at);
  }
}
