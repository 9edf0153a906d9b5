import type { Consent } from '#engine/db/holdings/use-guards.ts';
import type { PriceChangeParams } from '#engine/db/orders/price-changes.ts';
import type { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { CommandWork } from '#engine/db/work/command-work.ts';
import type { CommandPart } from '#engine/db/work/stages.ts';
import type { WorkSteps } from '#engine/db/work/work-steps.ts';
import type { EngineContext, ReadsFacade, SettleFacade } from '#engine/kernel/context.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { DiscardMarket, Withdrawals } from './price-edits/withdrawals.ts';

/** What commands ask of the storage service. */
interface Storage {
  queueStoreStep(
    accountId: string,
    localId: string,
    casketId: string,
    stepId: string,
    consent?: readonly Consent[],
  ): ActionRow;
  queueRetrieveStep(
    accountId: string,
    localId: string,
    casketId: string,
    stepId: string,
    forListing?: boolean,
  ): ActionRow;
  send(actionId: string): Promise<{ answer: Promise<MutationAnswer> }>;
}

/** What commands ask of the market service. */
interface Market extends DiscardMarket {
  sells: Sender & {
    queue(accountId: string, localId: string, priceReceiveCents: number, stepId: string): ActionRow;
  };
  delists: Sender & { queue(accountId: string, listingId: string, stepId: string): ActionRow };
  prices: Sender & {
    queue(accountId: string, localId: string, terms: PriceChangeParams, stepId: string): ActionRow;
    repairAll(accountId: string): void;
  };
}

interface Sender {
  send(actionId: string): Promise<MutationAnswer>;
}

export interface CommandNeighbours {
  storage: Storage;
  market: Market;
  reads: ReadsFacade & { reconsider(accountId: string): void };
  settle: SettleFacade;
  /** A request of a signed-out account goes nowhere, yet would count as one that may have arrived. */
  sessions: {
    isSignedOut(accountId: string): boolean;
    /** The account has left the game for a moment, and is about to enter it again. */
    isReentering(accountId: string): boolean;
  };
}

/** What every room of the command service works with. */
export interface CommandContext extends EngineContext, CommandNeighbours {
  readonly work: CommandWork;
  readonly steps: WorkSteps;
  readonly orders: VenueOrders;
  readonly withdrawals: Withdrawals;
  /** What is being sent right now. Whoever sends it looks for it himself. */
  readonly sending: Set<CommandPart>;
  /** Has the part advanced at that time, unless an earlier one is set. */
  wakeAt(part: CommandPart, atMs: number): void;
}

/** Whether a move can be asked for. One that must wait for a moment is sent when the game is back. */
export function takesMoves(context: CommandContext, accountId: string): boolean {
  return isGcConnected(context, accountId) || context.sessions.isReentering(accountId);
}

export function isGcConnected({ ports }: EngineContext, accountId: string): boolean {
  return ports.gc.connectionStatus(accountId).state === 'CONNECTED';
}

/** Whether its owner plays elsewhere. The game tells the desk nothing then, and the Community stands in. */
export function isPlayed({ ports }: EngineContext, accountId: string): boolean {
  return ports.gc.connectionStatus(accountId).state === 'BLOCKED_ELSEWHERE';
}
