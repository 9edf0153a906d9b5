import type { RecordConnection } from '#engine/db/connection.ts';
import type { Authority } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { on, RecordStore } from '#engine/db/store.ts';
import { upsertDesired } from '#engine/db/work/goals.ts';
import type { HoldingAuthority } from '#shared/answers/inventory.ts';

// Deliveries and confirmations follow from an earlier decision, so they decide nothing themselves.
// HUMAN sorts before STRATEGY.
const DECIDING_COMMANDS = sql`
  SELECT member.local_id, command.authority, command.created_at, command.id AS command_id
  FROM json_each(@localIds) AS asked
  CROSS JOIN command_member AS member INDEXED BY command_member_account_local
    ON member.account_id = @accountId AND member.local_id = asked.value
  JOIN command ON command.id = member.command_id
  WHERE command.state NOT IN ('REJECTED', 'DRAFT')
  UNION ALL
  SELECT hop.local_id, command.authority, command.created_at, command.id
  FROM json_each(@localIds) AS asked
  CROSS JOIN work_step AS hop INDEXED BY work_step_account_local
    ON hop.account_id = @accountId AND hop.local_id = asked.value
  JOIN command ON command.id = hop.command_id
  WHERE command.state NOT IN ('REJECTED', 'DRAFT')
    AND command.kind NOT IN ('CSFLOAT_DELIVER', 'CONFIRM')
  ORDER BY authority, created_at DESC, command_id DESC
`;

const HOLDING_GOALS = sql`
  SELECT goal.target_id AS local_id, IIF(goal.intent = 'STRATEGY', 'STRATEGY', 'HUMAN') AS authority,
    goal.created_at, goal.command_id
  FROM json_each(@localIds) AS asked
  CROSS JOIN desired_state AS goal INDEXED BY desired_current
    ON goal.account_id = @accountId AND goal.target_kind = 'holding'
      AND goal.target_id = asked.value AND goal.superseded_by IS NULL
`;

interface Decision {
  local_id: string;
  authority: Authority;
  created_at: string;
  command_id: string | null;
}

/**
 * Who decides about each item. A goal says so outright; without one, the newest command of a
 * person counts before any command of a strategy.
 */
export function authorityOf(
  record: RecordConnection,
  accountId: string,
  localIds: readonly string[],
): HoldingAuthority[] {
  const distinct = [...new Set(localIds)];
  if (distinct.length === 0) return [];
  const asked = { accountId, localIds: JSON.stringify(distinct) };
  const decided = new Map<string, Decision>();
  for (const query of [HOLDING_GOALS, DECIDING_COMMANDS]) {
    for (const decision of record.statement<[object], Decision>(query).all(asked)) {
      if (!decided.has(decision.local_id)) decided.set(decision.local_id, decision);
    }
  }
  return distinct.map((localId) => {
    const decision = decided.get(localId);
    return {
      localId,
      authority: decision?.authority ?? null,
      since: decision?.created_at ?? null,
      commandId: decision?.command_id ?? null,
    };
  });
}

function set(
  record: RecordConnection,
  accountId: string,
  localIds: readonly string[],
  intent: Authority,
  now: string,
  commandId: string | null = null,
): void {
  record.transaction(() => {
    for (const targetId of new Set(localIds)) {
      const goal = { accountId, targetKind: 'holding', targetId, intent, params: {} } as const;
      upsertDesired(record, { ...goal, commandId, now });
    }
  });
}

/** A person who acts on items takes them back from the strategy that held them. */
function takeBack(
  record: RecordConnection,
  accountId: string,
  localIds: readonly string[],
  commandId: string | null,
  now: string,
): void {
  const given = record
    .statement<[object], Decision>(HOLDING_GOALS)
    .all({ accountId, localIds: JSON.stringify([...new Set(localIds)]) })
    .filter((goal) => goal.authority === 'STRATEGY')
    .map((goal) => goal.local_id);
  set(record, accountId, given, 'HUMAN', now, commandId);
}

/** An item that a command names. A request for any units of a group has no local id. */
interface NamedItem {
  accountId: string;
  localId?: string | null;
}

function localIdsByAccount(members: readonly NamedItem[]): Map<string, string[]> {
  const named = new Map<string, string[]>();
  for (const { accountId, localId } of members) {
    if (localId == null) continue;
    const localIds = named.get(accountId) ?? [];
    localIds.push(localId);
    named.set(accountId, localIds);
  }
  return named;
}

/** Why a strategy may not ask for this, in a sentence; null when it may, or when a person asks. */
export function strategyAuthorityProblem(
  record: RecordConnection,
  request: { authority?: Authority; force?: boolean; members: readonly NamedItem[] },
): string | null {
  const { authority, force, members } = request;
  if (authority !== 'STRATEGY') return null;
  if (force) return 'Only a person may change a price inside the interval';
  if (members.some(({ localId }) => localId == null)) {
    return 'A strategy names each item it acts on, never a group';
  }
  for (const [accountId, localIds] of localIdsByAccount(members)) {
    const held = authorityOf(record, accountId, localIds).find((of) => of.authority === 'HUMAN');
    if (held === undefined) continue;
    const why =
      held.commandId === null
        ? `A person kept item ${held.localId}`
        : `A person acted on item ${held.localId} (command ${held.commandId})`;
    return `${why}; a strategy may act on it once they hand it over`;
  }
  return null;
}

/** Takes the items of a person's command back from the strategies that hold them. */
export function takeBackForPerson(
  record: RecordConnection,
  authority: Authority | undefined,
  commandId: string,
  members: readonly NamedItem[],
  now: string,
): void {
  if (authority === 'STRATEGY') return;
  for (const [accountId, localIds] of localIdsByAccount(members)) {
    takeBack(record, accountId, localIds, commandId, now);
  }
}

/** Who may decide about an item: a person, or a strategy acting for one. */
export class ItemAuthority extends RecordStore {
  readonly say = on(this.record, authorityOf);
  readonly set = on(this.record, set);
  readonly takeBack = on(this.record, takeBack);
}
