import { randomUUID } from 'node:crypto';
import type { Database, Statement } from 'better-sqlite3';
import type { CommandState, StepState } from '../alphabets.ts';

/** An action from before there were hops, when every action served a goal. */
export interface OldAction {
  id: string;
  account_id: string;
  kind: string;
  target_id: string;
  state: string;
  resolution: string | null;
  resolved_by_obs: number | null;
  error: string | null;
  params_json: string | null;
  created_at: string;
  updated_at: string;
}

export interface ConvertedHop {
  id: string;
  command_id: string;
  account_id: string;
  local_id?: string | null;
  target_id?: string | null;
  offer_id?: string | null;
  ordinal: number;
  kind: string;
  state: string;
  /** What carries the hop. */
  action?: OldAction | undefined;
  reason?: string | null;
  params_json: string;
  /** Left out, it is what settled the action. */
  observation_id?: number | null | undefined;
  deadline_at?: string | null;
  created_at: string;
  updated_at: string;
}

export const earlierHopFailed = 'An earlier hop failed';

export function hopStateOfAction(action: OldAction | undefined): StepState {
  switch (action?.state) {
    case 'RUNNING':
      return 'SENT';
    case 'AWAITING_OBSERVATION':
    case 'DONE':
    case 'FAILED':
      return action.state;
    default:
      return 'QUEUED';
  }
}

/** The storage unit that a move is about. */
export function casketOf(move: OldAction | undefined): string | undefined {
  return JSON.parse(move?.params_json ?? 'null')?.casketId;
}

/** How a recovered action becomes a command with one hop. */
interface RecoveredHop {
  commandKind: string;
  kind: string;
  localId: string | null;
  targetId: string | null;
}

const ADD_COMMAND = `
  INSERT OR IGNORE INTO command (
    id, correlation_id, kind, state, reject_reason, created_at, preparing, revision, filter_json
  )
  VALUES (
    @id, @correlationId, @kind, @state, @rejectReason, @createdAt, @preparing, @revision, @filter
  )
`;

const ADD_HOP = `
  INSERT OR IGNORE INTO work_step (
    id, command_id, account_id, local_id, target_id, offer_id, ordinal, kind, state, action_id,
    reason, params_json, observation_id, deadline_at, created_at, updated_at
  )
  VALUES (
    @id, @command_id, @account_id, @local_id, @target_id, @offer_id, @ordinal, @kind, @state,
    @action_id, @reason, @params_json, @observation_id, @deadline_at, @created_at, @updated_at
  )
`;

const BIND = 'UPDATE action SET step_id = ?, desired_id = NULL, desired_version = 0 WHERE id = ?';

/** Writes the work of an old record as commands and hops, and ties its actions to them. */
export class WorkConversion {
  readonly raw: Database;
  private readonly actionById: Statement<[string], OldAction>;
  private readonly insertCommand: Statement<[object]>;
  private readonly insertHop: Statement<[object]>;
  private readonly bindAction: Statement<[string, string]>;
  private readonly carrying: Set<string>;

  constructor(raw: Database) {
    this.raw = raw;
    this.actionById = raw.prepare('SELECT * FROM action WHERE id = ?');
    this.insertCommand = raw.prepare(ADD_COMMAND);
    this.insertHop = raw.prepare(ADD_HOP);
    this.bindAction = raw.prepare(BIND);
    const carried = raw
      .prepare<[], string>('SELECT action_id FROM work_step WHERE action_id IS NOT NULL')
      .pluck();
    this.carrying = new Set(carried.all());
  }

  action(id: string | null | undefined): OldAction | undefined {
    return id == null ? undefined : this.actionById.get(id);
  }

  addCommand(command: {
    id: string;
    kind: string;
    createdAt: string;
    state?: CommandState;
    rejectReason?: string;
    preparing?: 0 | 1;
    revision?: number;
    filter?: string;
  }): void {
    this.insertCommand.run({
      state: 'ADMITTED',
      rejectReason: null,
      preparing: 0,
      revision: 1,
      filter: null,
      ...command,
      correlationId: randomUUID(),
    });
  }

  addHop({ action, ...hop }: ConvertedHop): void {
    // An action carries one hop. Where two claim the same, the first has it.
    const carries = action !== undefined && !this.carrying.has(action.id);
    this.insertHop.run({
      local_id: null,
      target_id: null,
      offer_id: null,
      reason: null,
      deadline_at: null,
      ...hop,
      observation_id:
        hop.observation_id === undefined ? (action?.resolved_by_obs ?? null) : hop.observation_id,
      action_id: carries ? action.id : null,
    });
    if (!carries) return;
    this.carrying.add(action.id);
    this.bind(action, hop.id);
  }

  bind(action: OldAction, hopId: string): void {
    this.bindAction.run(hopId, action.id);
  }

  /**
   * Gives every action that still serves a goal of these kinds a command of its own, and deletes the
   * goals: such work is no longer a goal.
   */
  recover(targetKinds: readonly string[], hopOf: (action: OldAction) => RecoveredHop): void {
    const marks = targetKinds.map(() => '?').join(', ');
    const left = this.raw
      .prepare<string[], OldAction>(`
        SELECT action.* FROM action JOIN desired_state AS goal ON goal.id = action.desired_id
        WHERE action.step_id IS NULL AND goal.target_kind IN (${marks})
        ORDER BY action.created_at, action.rowid
      `)
      .all(...targetKinds);
    for (const action of left) {
      const { commandKind, kind, localId, targetId } = hopOf(action);
      const commandId = `recovered:${action.id}`;
      this.addCommand({ id: commandId, kind: commandKind, createdAt: action.created_at });
      this.addHop({
        id: action.id,
        command_id: commandId,
        account_id: action.account_id,
        local_id: localId,
        target_id: targetId,
        ordinal: 0,
        kind,
        state: hopStateOfAction(action),
        action,
        reason: action.state === 'FAILED' ? action.error : null,
        params_json: action.params_json ?? 'null',
        created_at: action.created_at,
        updated_at: action.updated_at,
      });
    }
    this.raw.prepare(`DELETE FROM desired_state WHERE target_kind IN (${marks})`).run(targetKinds);
  }
}
