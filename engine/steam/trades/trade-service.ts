import type { TradeHistoryCoverage } from '#engine/db/trades/coverage.ts';
import { TradeStore } from '#engine/db/trades/trade-store.ts';
import { tradeLink } from '#engine/db/trades/transfer-batches.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { runMutation } from '#engine/kernel/executor/executor.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { OfferRequest } from '#shared/venues/steam-trades.ts';
import { walkEligibility } from './eligibility-walk.ts';
import { HistoryWalk, type HistoryWalkAnswer, isBackfillPending } from './history-walk.ts';
import type { TradeWalk } from './observed.ts';
import { walkOffers } from './offers-walk.ts';

const tradeHistoryPageSize = 50;

type SendParams = Pick<OfferRequest, 'give' | 'message'> & { destinationAccountId: string };

interface OfferParams {
  offerId: string;
  partnerSteamId64: string;
}

/** The trade offers and trades of every account: what Steam shows of them, and what is sent there. */
export class TradeService {
  private readonly store: TradeStore;

  constructor(private readonly context: EngineContext) {
    this.store = new TradeStore(context.database);
  }

  /** Reads which items may be traded, and answers the observation. */
  syncEligibility(accountId: string): Promise<number> {
    return walkEligibility(this.context, accountId);
  }

  syncOffers(accountId: string): Promise<TradeWalk> {
    return walkOffers(this.context, accountId);
  }

  /** Gives a page up when `yield` says that a more urgent read waits. */
  syncHistory(
    accountId: string,
    maxTrades = tradeHistoryPageSize,
    options: { yield?: () => boolean } = {},
  ): Promise<HistoryWalkAnswer> {
    return new HistoryWalk(this.context, accountId, maxTrades, options.yield).run();
  }

  coverage(accountId: string): TradeHistoryCoverage | null {
    return this.store.historyCoverage(accountId);
  }

  backfillPending(accountId: string): boolean {
    return isBackfillPending(this.coverage(accountId));
  }

  /** Reads the token that others need to send the account an offer. */
  async syncTradeLink(accountId: string): Promise<void> {
    const { database, ports } = this.context;
    const observe = await this.admit(accountId, 'steam-trade-link');
    const { steamId64, token } = await ports.trade.getMyTradeUrl(accountId);
    if (steamId64 !== database.account(accountId)?.steam_id64) {
      throw new Error('Trade link belongs to another account');
    }
    database.transaction(() => this.store.setTradeToken(accountId, token, observe()));
  }

  /** Reads how long Steam would hold a trade with another own account. */
  async syncHold(accountId: string, destinationAccountId: string): Promise<void> {
    const { database, ports } = this.context;
    const { partnerSteamId64, token } = this.addressOf(destinationAccountId);
    const observe = await this.admit(accountId, `steam-trade-hold:${destinationAccountId}`);
    // Should the read fail, nobody may go by what an earlier one said.
    this.store.forgetHold(accountId, destinationAccountId);
    const hold = await ports.trade.getHoldDurations(accountId, partnerSteamId64, token);
    database.transaction(() =>
      this.store.setHold(accountId, destinationAccountId, hold, observe()),
    );
  }

  // `validate` runs just before the request goes out, and throws to keep it back.

  async sendOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer> {
    const { database, ports } = this.context;
    const { destinationAccountId, give, message } = database.actionParams<SendParams>(action);
    const request = { give, message, ...this.addressOf(destinationAccountId) };
    const send = () => ports.trade.sendOffer(action.account_id, request);
    return runMutation(this.context, action, send, { validate });
  }

  async acceptOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer> {
    const { database, ports } = this.context;
    const { offerId, partnerSteamId64 } = database.actionParams<OfferParams>(action);
    const accept = () => ports.trade.acceptOffer(action.account_id, offerId, partnerSteamId64);
    return runMutation(this.context, action, accept, { validate });
  }

  async cancelOffer(action: ActionRow, validate: () => void): Promise<MutationAnswer> {
    const { database, ports } = this.context;
    const { offerId } = database.actionParams<OfferParams>(action);
    const cancel = () => ports.trade.cancelOffer(action.account_id, offerId);
    return runMutation(this.context, action, cancel, { validate });
  }

  /** Posts a trade between own accounts, which the ledger left out until its delivery was proven. */
  postObservedDelivery(accountId: string, tradeId: string): void {
    this.store.postTradeEffects(accountId, tradeId);
  }

  private addressOf(accountId: string): Pick<OfferRequest, 'partnerSteamId64' | 'token'> {
    const { database } = this.context;
    const account = database.account(accountId);
    const link = tradeLink(database, accountId);
    if (!account || !link) throw new Error('Destination trade link is unknown');
    return { partnerSteamId64: account.steam_id64, token: link.token };
  }

  /** Waits for the turn of a read of one page. Answers what writes its observation. */
  private async admit(accountId: string, surface: string): Promise<() => number> {
    const { database, governors, now } = this.context;
    const startedAt = now();
    await governors.admitRead(accountId, 'steam-web', surface);
    return () =>
      database.insertObservation({
        accountId,
        surface,
        startedAt,
        finishedAt: now(),
        complete: true,
      });
  }
}
