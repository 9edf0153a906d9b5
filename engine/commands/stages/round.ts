import type { ItemRow } from '#engine/db/holdings/items.ts';
import { mayComeBack } from '#engine/db/holdings/with-market.ts';
import {
  accountRef,
  mainInventoryRef,
  marketRef,
  type SurfaceRef,
  scopeKey,
} from '#engine/db/reads/surfaces.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
import { actionAnsweredAt, casketRef } from '#engine/db/work/evidence.ts';
import { looksForMissing } from '#engine/db/work/missing.ts';
import type { Stage } from '#engine/db/work/stages.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import type { CircuitBreaker } from '#engine/kernel/breaker.ts';
import type { HopParams } from '../admission/hops.ts';
import { type CommandContext, isGcConnected } from '../context.ts';

/** One go at a stage of a command. */
export interface StageRun {
  stage: Stage;
  /** A dispatch asks for reads and waits for them. A wake-up only does what can be done now. */
  mode: 'dispatch' | 'wake-up';
  /** Aborts when the command is stopped or the engine ends. */
  signal: AbortSignal;
  /** At the last pass the game was away, and moves still wait for it. */
  isGameAway: boolean;
  /** A move went out. */
  hasSent: boolean;
}

/** Reads, each once. */
export class ReadSet {
  private readonly refs = new Map<string, SurfaceRef>();

  add(...refs: SurfaceRef[]): void {
    for (const ref of refs) this.refs.set(scopeKey(ref), ref);
  }

  has(ref: SurfaceRef): boolean {
    return this.refs.has(scopeKey(ref));
  }

  list(): SurfaceRef[] {
    return [...this.refs.values()];
  }

  /** Answers them, and is empty again. */
  take(): SurfaceRef[] {
    const refs = this.list();
    this.refs.clear();
    return refs;
  }
}

/** What the passes over a stage gather between two proofs. */
export class StageRound {
  sent = 0;
  /** Hops that were found sent and not yet proven. */
  inFlight = 0;
  /** End when the game has answered the moves. */
  readonly answers: Promise<void>[] = [];
  /** The reads without which a hop cannot be sent. */
  readonly waiting = new ReadSet();
  /** The looks for items that went missing. They may fail for hours, and no other item waits for them. */
  readonly searches = new ReadSet();
  /** The reads that would prove the hops. */
  readonly proof = new ReadSet();
  /** Of a venue that fell silent. The pass goes on after its rest, with the member that met it. */
  resting: CircuitBreaker | null = null;
  lastAnswerAt = '';
  /** How much was sent to the market when the listings were last looked at, if they were. */
  sentAtLook: number | null = null;

  constructor(readonly run: StageRun) {}

  /** Of all that was sent, only moves have an answer that is still to come. */
  get sentToMarket(): number {
    return this.sent - this.answers.length;
  }

  takeReads(): SurfaceRef[] {
    return [...this.waiting.take(), ...this.searches.take()];
  }

  answeredAt(instant: string): void {
    if (instant > this.lastAnswerAt) this.lastAnswerAt = instant;
  }
}

/** A member's hop whose turn it is, with the action that carries it. */
export interface Turn {
  member: CommandMemberRow;
  hop: StepRow;
  action: ActionRow;
}

/** Has the places looked into where a missing item may still be. Answers whether it may turn up. */
export function searchFor(
  context: CommandContext,
  round: StageRound,
  item: ItemRow,
  casketId?: string,
): boolean {
  const { database } = context;
  const looks = looksForMissing(database, item, casketId);
  // Without the game nobody can look. The command is taken up again once it is back.
  if (isGcConnected(context, item.account_id)) round.searches.add(...looks);
  // The game tells by itself of what the market gives back.
  return looks.length > 0 || mayComeBack(database, item.account_id, item.local_id);
}

export function noteForProof(
  { database, steps }: CommandContext,
  round: StageRound,
  { member, hop, action }: Turn,
): void {
  round.answeredAt(actionAnsweredAt(database, action));
  // The hop that stores the item will want to know what room there is.
  const storesLater = steps.hops(hop).at(-1)?.kind === 'STORE';
  const next = storesLater && member.destination !== null ? [casketRef(member.destination)] : [];
  if (hop.kind === 'LIST') {
    round.proof.add(marketRef);
  } else if (hop.kind === 'DELIST') {
    round.proof.add(marketRef, mainInventoryRef, ...next);
  } else {
    // Where the item lay when the move was sent, which may not be where its hop was to find it.
    const params = database.actionParams<HopParams>(database.action(action.id) ?? action);
    const { casketId, consent } = params;
    if (casketId !== undefined) round.proof.add(mainInventoryRef, casketRef(casketId), ...next);
    // The offer that the item was in is void now, and nobody should go on being asked to confirm it.
    if (consent?.includes('trade-pledged')) round.proof.add(accountRef('steam-trade-offers'));
  }
}
