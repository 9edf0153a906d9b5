import { accountRef, type Surface } from '#engine/db/reads/surfaces.ts';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import type { TransferBatch } from '#engine/db/trades/transfer-batches.ts';
import { isBatchEnded } from '#engine/db/trades/transfers.ts';
import { type CommandRow, isTakenBack } from '#engine/db/work/commands.ts';
import { wasTurnedAway } from '#engine/kernel/backoff.ts';
import { CircuitOpen } from '#engine/kernel/breaker.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { KeyedLocks } from '#engine/kernel/locks.ts';
import { isSignedIn } from '#engine/kernel/signed-in.ts';
import { SteamTurnedAway } from '#engine/kernel/steam-rests.ts';
import type { TransferPlan } from '#shared/answers/transfers.ts';
import { errorText } from '#shared/errors.ts';
import { isGcConnected } from '../context.ts';
import { Alarms } from '../wake-ups/alarms.ts';
import { followItems } from './changed-items.ts';
import { type TransferContext, type TransferNeighbours, transferContext } from './context.ts';
import { addReply, admit, endUnsent, sendOf, tell } from './hops.ts';
import { takeUpLateOffers } from './late-offers.ts';
import { endOffer, followOffer } from './offer-course.ts';
import { correlatedOffer, isLive } from './offer-match.ts';
import type { TransferGroup, TransferMember } from './planner.ts';
import { dispatchCancel } from './replies.ts';
import { Retrievals } from './retrievals.ts';
import {
  followSend,
  hasLapsed,
  isHiddenYet,
  sendOffer,
  sendPutOffUntil,
  stopUnseen,
} from './sending.ts';

const MOST_ACCOUNTS = 32;
const STOPPED = 'Stopped before sending';
const STEAM_RESTS = 'Steam keeps failing, so the desk leaves it alone for half a minute';

/** For what Steam only had no time for. All else is told to the person who asked. */
function orRest(error: unknown): false {
  if (error instanceof SteamTurnedAway) return false;
  throw error;
}

interface TransferRequest {
  commandId: string;
  destinationAccountId: string;
  members: readonly TransferMember[];
}

/**
 * Moves items between the trader's own accounts. All that it knows of a transfer stands in the
 * record, so every wake, also the first after a restart, goes on from there.
 */
export class TransferService {
  private readonly context: TransferContext;
  private readonly retrievals: Retrievals;
  private readonly wakes: Alarms;
  /** Taken before an account's lock, never after it. */
  private readonly batchesLock = new KeyedLocks();
  private stopped = false;

  constructor(engine: EngineContext, neighbours: TransferNeighbours) {
    this.context = transferContext(engine, neighbours);
    this.retrievals = new Retrievals(this.context, (accountId) => this.schedule(accountId));
    this.wakes = new Alarms(engine.ports.clock);
    engine.signals.subscribe((signal) => {
      if (signal.kind !== 'gc-session' || signal.state !== 'CONNECTED') return;
      this.retrievals.connected(signal.accountId);
    });
  }

  plan(
    destinationAccountId: string,
    members: readonly TransferMember[],
  ): TransferPlan<TransferGroup> {
    return this.context.planner.plan(destinationAccountId, members);
  }

  /** Reads all that a plan between these accounts goes by. */
  async refresh(destinationAccountId: string, accountIds: readonly string[]): Promise<void> {
    const { context } = this;
    const { database, governors, inventory, ports, reads, trades, now } = context;
    const { steamRests } = governors;
    const all = [...new Set([destinationAccountId, ...accountIds])];
    const areOwned = database.knownAccountIds(all).length === all.length;
    if (all.length < 2 || all.length > MOST_ACCOUNTS || !areOwned) {
      throw new Error('Choose owned transfer accounts');
    }
    const ask = (question: () => Promise<void>) =>
      steamRests.overRests(() => question().then(() => true, orRest));
    await ask(() => trades.syncTradeLink(destinationAccountId));
    for (const accountId of all) {
      // The plan tells what could not be read.
      const read = (surface: Surface) =>
        steamRests.overRests(async () => {
          const need = {
            ref: accountRef(surface),
            startedAfter: now(),
            priority: 'person',
          } as const;
          return !wasTurnedAway(await reads.need(accountId, need));
        });
      const isSource = accountId !== destinationAccountId;
      const isOutOfReach = () => ports.gc.isOutOfReach(accountId);
      if (!isGcConnected(context, accountId)) {
        await inventory.connectGc(accountId).catch(async (error) => {
          if (!(await isSignedIn(context, accountId)) || !isOutOfReach()) throw error;
        });
      }
      if (!isOutOfReach()) await read('gc-inventory');
      await read('steam-trade-offers');
      if (isSource || isOutOfReach()) await read('steam-trade-inventory');
      if (isSource) await ask(() => trades.syncHold(accountId, destinationAccountId));
    }
    await this.advance();
  }

  /** Admits all of a selection or nothing. The same command id again answers the same transfer. */
  async submit({ commandId, destinationAccountId, members }: TransferRequest): Promise<CommandRow> {
    const { database, batches } = this.context;
    database.transaction(() => {
      const known = database.command(commandId);
      if (known) {
        const goesThere = (batch: TransferBatch) =>
          batch.destination_account_id === destinationAccountId;
        if (known.kind === 'ACCOUNT_TRANSFER' && batches.batches(commandId).every(goesThere))
          return;
        throw new Error('Command identity already used');
      }
      const plan = this.plan(destinationAccountId, members);
      const blocked = plan.blocked.map(({ accountId, reason }) => `${accountId}: ${reason}`);
      if (blocked.length > 0) throw new Error([...new Set(blocked)].join('; '));
      admit(this.context, commandId, plan);
    });
    await this.advance((batch) => batch.command_id === commandId);
    return database.command(commandId) as CommandRow;
  }

  /** Takes one source's part back. A stop of the whole command does so with each. */
  async cancel(commandId: string, accountId: string): Promise<void> {
    const asked = this.context.batches.batch(commandId, accountId);
    if (!asked) throw new Error('This transfer is not on record');
    await this.withBatch(asked, async (batch) => {
      if (isBatchEnded(batch) || (await this.takeBack(batch))) return;
      throw new Error(
        'The offer of this transfer is no longer open, so there is nothing to cancel',
      );
    });
  }

  /** Takes back the parts of these sources. False where the transfer has no others: it can be stopped whole. */
  async cancelSome(commandId: string, accountIds: readonly string[]): Promise<boolean> {
    const parts = this.context.batches.batches(commandId);
    const named = parts.filter((batch) => accountIds.includes(batch.account_id));
    if (named.length === parts.length) return false;
    const open = named.filter((batch) => !isBatchEnded(batch));
    await Promise.all(open.map((batch) => this.cancel(commandId, batch.account_id)));
    return true;
  }

  /** Has the transfers from and to the account carried on, once for all who ask in this turn. */
  schedule(accountId: string, atMs = this.context.ports.clock.now().getTime()): void {
    this.wakes.set(accountId, atMs, () => {
      // Only the record itself can fail this, and the next wake finds it as it was.
      this.wake(accountId).catch(() => {});
    });
  }

  stop(): void {
    this.stopped = true;
    this.wakes.stop();
    this.retrievals.stop();
  }

  private async wake(accountId: string): Promise<void> {
    takeUpLateOffers(this.context, accountId);
    await this.advance(
      (batch) => batch.account_id === accountId || batch.destination_account_id === accountId,
    );
  }

  private async advance(isMeant: (batch: TransferBatch) => boolean = () => true): Promise<void> {
    const { context } = this;
    const advanceOrTell = (batch: TransferBatch) =>
      this.advanceBatch(batch).catch((error) => {
        const isResting = error instanceof CircuitOpen;
        tell(context, batch, isResting ? STEAM_RESTS : errorText(error) || 'Transfer needs review');
      });
    const open = context.batches.open().filter(isMeant);
    await Promise.all(open.map((batch) => this.withBatch(batch, advanceOrTell)));
  }

  private async advanceBatch(batch: TransferBatch): Promise<void> {
    const { context } = this;
    const { hop, action } = sendOf(context, batch);
    if (this.stopped || isFinalStep(hop)) return;
    const isStopped = context.database.command(batch.command_id)?.state === 'STOPPED';
    const isOut = action.state !== 'READY' && sendPutOffUntil(context, { hop, action }) === null;
    // What the desk itself had to stop is not sent, but an offer of it that is out is still wanted.
    const isWanted = !isStopped || (isOut && !isTakenBack(context.database, batch.command_id));
    if (!isWanted && batch.cancel_action_id === null && (await this.takeBack(batch))) return;
    if (!isOut && hasLapsed(context, batch)) return;
    if (action.state === 'READY') {
      if (!(await followItems(context, batch)) || !this.retrievals.areDone(batch)) return;
      if (isHiddenYet(context, batch) || this.waitsForSteam(batch)) return;
      await sendOffer(context, batch);
    }
    if (followSend(context, batch) && !this.waitsForSteam(batch)) await followOffer(context, batch);
  }

  /**
   * Stops a source's part before it is sent, or has Steam cancel its offer. False where that was
   * accepted, and its items are on their way.
   */
  private async takeBack(batch: TransferBatch): Promise<boolean> {
    const { context } = this;
    if (batch.cancel_action_id !== null) return true;
    const send = sendOf(context, batch);
    if (send.action.state === 'READY' || sendPutOffUntil(context, send) !== null) {
      // The account may be busy until the last item is out of storage, and the stop is to keep them there.
      endUnsent(context, batch, { error: STOPPED, reason: STOPPED });
      return true;
    }
    return context.locks.run(batch.account_id, async () => {
      const offer = correlatedOffer(context, batch);
      if (!offer) {
        stopUnseen(context, batch);
      } else if (offer.status === 'INVALID_ITEMS') {
        // It is void, and the rest would have gone out in a new one.
        endOffer(context, batch, offer);
      } else if (isLive(offer)) {
        addReply(context, batch, 'cancel', offer.offer_id);
        // What the offer waited for would now ask for the wrong thing.
        tell(context, batch, null);
        if (!this.waitsForSteam(batch)) await dispatchCancel(context, batch);
      } else {
        return false;
      }
      return true;
    });
  }

  /** Waited for in the middle of a send, Steam's rest would keep a person from stopping it. */
  private waitsForSteam({ account_id: accountId }: TransferBatch): boolean {
    const restsUntilMs = this.context.governors.steamRests.changesRestUntilMs();
    if (restsUntilMs !== null) this.schedule(accountId, restsUntilMs);
    return restsUntilMs !== null;
  }

  /** Works on the batch as it stands once its turn has come, and then sums its command up. */
  private withBatch(
    { command_id: commandId, account_id: accountId }: TransferBatch,
    work: (batch: TransferBatch) => Promise<void>,
  ): Promise<void> {
    const { batches } = this.context;
    return this.batchesLock.run(`${accountId}:${commandId}`, async () => {
      const batch = batches.batch(commandId, accountId);
      if (!batch) return;
      await work(batch);
      batches.progress(commandId);
    });
  }
}
