import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import type { ItemLocation } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { type CommandRow, command, insertCommand, insertCommandMembers } from './commands.ts';

/** A selection that a person captured and has not yet chosen a command for. */
const selectionCommandKind = 'SELECTION';

export interface DraftMemberInput {
  accountId: string;
  localId?: string;
  stackKey?: string;
  quantity: number;
  location?: ItemLocation;
  casketId?: string | null;
}

type DraftMember = Partial<DraftMemberInput> & { accountId: string; memberId: string };

export function insertDraft(
  record: RecordConnection,
  id: string,
  accountIds: readonly string[],
  filter: object | undefined,
  now: string,
  preparing: boolean,
): void {
  insertCommand(record, {
    id,
    correlation_id: randomUUID(),
    kind: selectionCommandKind,
    state: 'DRAFT',
    reject_reason: null,
    created_at: now,
    preparing: preparing ? 1 : 0,
    filter_json: JSON.stringify({ accountIds, filter: filter ?? {} }),
  });
}

export function draft(record: RecordConnection, id: string): CommandRow | undefined {
  const found = command(record, id);
  return found?.kind === selectionCommandKind ? found : undefined;
}

const CAPTURED = sql`UPDATE command SET preparing = 0 WHERE id = ?`;

/** The draft holds all that it should. */
export function endCapture(record: RecordConnection, id: string): void {
  record.statement(CAPTURED).run(id);
}

export function insertDraftMembers(
  record: RecordConnection,
  commandId: string,
  members: readonly DraftMemberInput[],
): void {
  insertCommandMembers(
    record,
    members.map((input) => ({
      command_id: commandId,
      account_id: input.accountId,
      local_id: input.localId ?? input.stackKey ?? randomUUID(),
      stack_key: input.stackKey ?? null,
      quantity: input.quantity,
      destination: null,
      price_receive_cents: null,
      state: 'DRAFT',
      input_json: JSON.stringify(input),
    })),
  );
}

const DELETE_DRAFT = sql`DELETE FROM command WHERE id = ? AND kind = 'SELECTION'`;

/** Leaves nothing of a draft. */
export function deleteDraft(record: RecordConnection, id: string): void {
  record.statement<[string]>(DELETE_DRAFT).run(id);
}

const DRAFT_MEMBERS = sql`
  SELECT account_id, local_id, input_json FROM command_member
  WHERE command_id = ? AND state = 'DRAFT' AND (account_id, local_id) > (?, ?)
  ORDER BY account_id, local_id
  LIMIT ?
`;

/** The captured members, or those after a pair of account and member id. */
export function draftMembers(
  record: RecordConnection,
  commandId: string,
  page: { after: [accountId: string, memberId: string]; limit: number } = {
    after: ['', ''],
    limit: -1,
  },
): DraftMember[] {
  type Row = { account_id: string; local_id: string; input_json: string | null };
  return record
    .statement<[string, string, string, number], Row>(DRAFT_MEMBERS)
    .all(commandId, ...page.after, page.limit)
    .map((row) => ({
      ...JSON.parse(row.input_json ?? '{}'),
      accountId: row.account_id,
      memberId: row.local_id,
    }));
}

const DRAFT_ACCOUNTS = sql`
  SELECT DISTINCT account_id FROM command_member WHERE command_id = ? ORDER BY account_id
`;

/** The accounts whose holdings a draft names. */
export function draftAccounts(record: RecordConnection, commandId: string): string[] {
  const accounts = record.statement<[string], { account_id: string }>(DRAFT_ACCOUNTS);
  return accounts.all(commandId).map((row) => row.account_id);
}

/** How many holdings a draft names, and how many units they stand for. */
interface DraftCounts {
  handles: number;
  quantity: number;
}

const DRAFT_COUNTS = sql`
  SELECT COUNT(*) AS handles, COALESCE(SUM(quantity), 0) AS quantity FROM command_member
  WHERE command_id = ? AND state = 'DRAFT'
`;

export function draftCounts(record: RecordConnection, commandId: string): DraftCounts {
  return record.statement<[string], DraftCounts>(DRAFT_COUNTS).get(commandId) as DraftCounts;
}

const EXCLUDE_MEMBER = sql`
  DELETE FROM command_member
  WHERE command_id = ? AND account_id = ? AND local_id = ? AND state = 'DRAFT'
`;

const RAISE_REVISION = sql`UPDATE command SET revision = revision + 1 WHERE id = ?`;

/** Takes members out of a draft. Whoever read its earlier revision must look again. */
export function excludeDraftMembers(
  record: RecordConnection,
  commandId: string,
  members: readonly { accountId: string; memberId: string }[],
): void {
  record.transaction(() => {
    for (const { accountId, memberId } of members) {
      record.statement(EXCLUDE_MEMBER).run(commandId, accountId, memberId);
    }
    for (const accountId of new Set(members.map((member) => member.accountId))) {
      touch(record, accountId, 'command_member');
    }
    record.statement(RAISE_REVISION).run(commandId);
  });
}
