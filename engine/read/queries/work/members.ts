import type { RecordConnection } from '#engine/db/connection.ts';
import { placeholders, sql } from '#engine/db/sql.ts';
import type { Page, StalePage } from '#shared/answers/page.ts';
import type { CommandMemberPageRow } from '#shared/answers/work.ts';
import type { PageRequest } from '../page.ts';
import { keysetPage } from '../paging.ts';
import { distinctScopeAccounts } from '../scope.ts';

const MEMBERS = sql`
  SELECT account_id AS accountId, local_id AS memberId, state, quantity
  FROM command_member WHERE command_id = ?
`;

const LATEST_ACTION = sql`
  SELECT action_id FROM work_step INDEXED BY work_step_account_local
  WHERE account_id = ? AND local_id = ? AND command_id = ? AND action_id IS NOT NULL
  ORDER BY ordinal DESC LIMIT 1
`;

/** One page of what a command is about. */
export function pageCommandMembers(
  record: RecordConnection,
  request: Pick<PageRequest, 'accountIds' | 'pageSize' | 'cursor'> & { commandId: string },
): Page<CommandMemberPageRow> | StalePage {
  const { commandId, accountIds, pageSize, cursor } = request;
  const accounts = distinctScopeAccounts(record, accountIds);
  return keysetPage<CommandMemberPageRow>(
    record,
    { accountIds, pageSize, cursor },
    {
      domain: `command:${commandId}`,
      query: {
        sql: sql`${MEMBERS} AND account_id IN (${placeholders(accounts.length)})`,
        params: [commandId, ...accounts],
      },
      sortKeys: ['accountId', 'memberId'],
      rows: (found) =>
        (found as unknown as Omit<CommandMemberPageRow, 'actionId'>[]).map((member) => ({
          ...member,
          actionId:
            record
              .statement<string[], string>(LATEST_ACTION)
              .pluck()
              .get(member.accountId, member.memberId, commandId) ?? null,
        })),
    },
  );
}
