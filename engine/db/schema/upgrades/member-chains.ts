import { columnExists, rebuildAsOf36 } from '../tables.ts';
import { earlierHopFailed, hopStateOfAction, type OldAction, type WorkConversion } from './hops.ts';

interface Member {
  rowid: number;
  command_id: string;
  account_id: string;
  member_id: string;
  stack_key: string | null;
  state: string;
  action_id: string | null;
  price_receive_cents: number | null;
  kind: string;
  created_at: string;
}

/** One hop of a member's way, with the action that carried it, as far as one was made. */
interface Link {
  kind: string;
  params: object;
  action?: OldAction | undefined;
}

const MEMBERS = `
  SELECT member.rowid, member.*, command.kind, command.created_at
  FROM command_member AS member JOIN command ON command.id = member.command_id
  WHERE command.kind IN ('STORE', 'RETRIEVE', 'LIST', 'TRANSFER', 'REPRICE', 'DELIST_TO_STORE')
  ORDER BY member.rowid
`;

// A member that shares its unit with another keeps the name it has.
const RENAME_MEMBER = 'UPDATE OR IGNORE command_member SET member_id = ? WHERE rowid = ?';

const MEMBER_COLUMNS = [
  'command_id',
  'account_id',
  'stack_key',
  'quantity',
  'destination',
  'price_receive_cents',
  'input_json',
  ['local_id', 'member_id'],
  [
    'state',
    "IIF(state IN ('DRAFT', 'PREPARED', 'QUEUED', 'REJECTED', 'STOPPED', 'SOLD'), state, 'QUEUED')",
  ],
] as const;

/**
 * Members named only the action they waited for. What went before it is found by time, and each
 * becomes a hop, so that a member's progress lives in its hops from here on.
 */
export function convertMemberChains(work: WorkConversion): void {
  const { raw } = work;
  if (!columnExists(raw, 'command_member', 'action_id')) return;
  for (const member of raw.prepare<[], Member>(MEMBERS).all()) convertMember(work, member);
  rebuildAsOf36(raw, 'command_member', null, MEMBER_COLUMNS);
}

function convertMember(work: WorkConversion, member: Member): void {
  const { command_id, account_id } = member;
  const own = work.action(member.action_id);
  const unit = own?.target_id ?? member.member_id;
  const links = chainOf(work, member, own, unit);
  const begun = links.find((link) => link.action !== undefined)?.action;
  // Such a member never came to have work.
  if (member.state === 'PREPARED' || (member.state === 'REJECTED' && begun === undefined)) return;
  if (unit !== member.member_id) work.raw.prepare(RENAME_MEMBER).run(unit, member.rowid);

  const unsentSince = begun?.created_at ?? member.created_at;
  let stoppedBy = reasonToStop(member.state);
  links.forEach(({ kind, params, action }, ordinal) => {
    const hop = {
      id: `${command_id}:${unit}:${ordinal}`,
      command_id,
      account_id,
      local_id: unit,
      ordinal,
      kind,
      params_json: JSON.stringify(params),
    };
    if (action === undefined) {
      work.addHop({
        ...hop,
        state: stoppedBy === null ? 'QUEUED' : 'STOPPED',
        reason: stoppedBy,
        created_at: unsentSince,
        updated_at: unsentSince,
      });
      return;
    }
    const state = hopStateOfAction(action);
    const isSettled = state === 'DONE' || state === 'FAILED';
    work.addHop({
      ...hop,
      state,
      action,
      reason: state === 'FAILED' ? action.error : null,
      observation_id: isSettled ? action.resolved_by_obs : null,
      created_at: action.created_at,
      updated_at: action.updated_at,
    });
    if (state === 'FAILED') stoppedBy = earlierHopFailed;
  });
}

function reasonToStop(memberState: string): string | null {
  switch (memberState) {
    case 'REJECTED':
      return earlierHopFailed;
    case 'STOPPED':
      return 'command-stopped';
    case 'SOLD':
      return 'Sold before the chain reached it';
    default:
      return null;
  }
}

const LATEST_BEFORE = `
  SELECT * FROM action
  WHERE account_id = @accountId AND kind = @kind AND target_id = @unit AND created_at <= @before
  ORDER BY created_at DESC, rowid DESC LIMIT 1
`;

function chainOf(
  work: WorkConversion,
  member: Member,
  own: OldAction | undefined,
  unit: string,
): Link[] {
  const listing = { priceReceiveCents: member.price_receive_cents };
  const pair = (first: string, firstAction: string, second: Link, secondAction: string): Link[] => {
    if (own?.kind === secondAction) {
      const before = { accountId: member.account_id, unit, before: own.created_at };
      const earlier = work.raw
        .prepare<[object], OldAction>(LATEST_BEFORE)
        .get({ ...before, kind: firstAction });
      return [
        { kind: first, params: {}, action: earlier },
        { ...second, action: own },
      ];
    }
    const action = own?.kind === firstAction ? own : undefined;
    return [{ kind: first, params: {}, action }, second];
  };
  const store = { kind: 'STORE', params: {} };
  switch (member.kind) {
    case 'TRANSFER':
      return pair('RETRIEVE', 'RETRIEVE_FROM_CASKET', store, 'STORE_IN_CASKET');
    case 'REPRICE':
      return pair(
        'DELIST',
        'REMOVE_SELL_LISTING',
        { kind: 'LIST', params: listing },
        'CREATE_SELL_LISTING',
      );
    case 'DELIST_TO_STORE':
      return pair('DELIST', 'REMOVE_SELL_LISTING', store, 'STORE_IN_CASKET');
    case 'LIST':
      return listChain(work, member, own, listing);
    default:
      return [{ kind: member.kind, params: {}, action: own }];
  }
}

const ACTIONS_OF_LISTING_GOAL = `
  SELECT action.* FROM action JOIN desired_state AS goal ON goal.id = action.desired_id
  WHERE goal.account_id = ? AND goal.target_kind = 'sell-listing' AND goal.target_id = ?
    AND goal.intent = 'LISTED_AT'
    AND json_extract(goal.params_json, '$.priceReceiveCents') IS ?
  ORDER BY action.created_at, action.rowid
`;

/** A member without an action of its own was listed by a goal, which may have retrieved it first. */
function listChain(
  work: WorkConversion,
  member: Member,
  own: OldAction | undefined,
  params: object,
): Link[] {
  if (own !== undefined || member.stack_key !== null)
    return [{ kind: 'LIST', params, action: own }];
  const made = work.raw
    .prepare<[string, string, number | null], OldAction>(ACTIONS_OF_LISTING_GOAL)
    .all(member.account_id, member.member_id, member.price_receive_cents);
  const newest = (kind: string) => made.findLast((action) => action.kind === kind);
  const retrieve = newest('RETRIEVE_FROM_CASKET');
  const list = { kind: 'LIST', params, action: newest('CREATE_SELL_LISTING') };
  return retrieve === undefined
    ? [list]
    : [{ kind: 'RETRIEVE', params: { forListing: true }, action: retrieve }, list];
}
