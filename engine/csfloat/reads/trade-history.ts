import { setImmediate as othersHadTheirTurn } from 'node:timers/promises';
import { type KeyedConnection, keyedConnection } from '#engine/db/csfloat/connections.ts';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import { nextPastTradesPage, tradeHistorySurface as surface } from '#engine/db/csfloat/sales.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import type { CsfloatTrade } from '#shared/venues/csfloat.ts';
import { csfloatReadReason, isStill, unavailable } from '../connection.ts';
import { recordRead } from './observed.ts';

const PAGES_A_WALK = 20;

interface PastPage {
  asked: KeyedConnection;
  startedAt: string;
  trades: CsfloatTrade[];
  hasMore: boolean;
}

/** Reads the sales and purchases that have ended, page by page and each once. */
export class CsfloatTradeHistoryReader {
  private readonly ledger: CsfloatLedger;

  constructor(private readonly context: EngineContext) {
    this.ledger = new CsfloatLedger(context.database);
  }

  /** Older pages are still to be read. */
  backfillPending(accountId: string): boolean {
    return typeof nextPastTradesPage(this.context.database, accountId) === 'number';
  }

  /** Answers the last observation. */
  async sync(accountId: string, givesWay: () => boolean): Promise<number> {
    const startedAt = this.context.now();
    const asked = keyedConnection(this.context.database, accountId);
    try {
      if (asked === undefined) throw new Error('Connect CSFloat to observe sales');
      return await this.walk(asked, givesWay);
    } catch (error) {
      const generation = asked?.generation ?? 0;
      const seen = { accountId, surface, generation, startedAt, error: errorText(error) };
      return recordRead(this.context, seen);
    }
  }

  private async walk(asked: KeyedConnection, givesWay: () => boolean): Promise<number> {
    const { governors } = this.context;
    const { account_id: accountId } = asked;
    const latest: PastPage[] = [];
    let next = nextPastTradesPage(this.context.database, accountId);
    let isContinuous = next === undefined;
    while (!isContinuous && latest.length < PAGES_A_WALK) {
      if (latest.length > 0) await governors.admitRead(accountId, 'csfloat', surface);
      const page = await this.read(asked, latest.length);
      isContinuous = !page.hasMore || this.newsOf(page).length === 0;
      latest.push(page);
    }
    // Below so much that is new there may be more of it.
    if (!isContinuous) next = latest.length;
    let observationId = 0;
    // The newest last. Should the desk stop between, the next walk finds them missing and goes on.
    for (const page of latest.toReversed()) {
      observationId = this.keep(page, next ?? null);
      // Twenty pages would hold the engine for a sixth of a second.
      await othersHadTheirTurn();
    }

    next ??= latest.length === 0 ? 0 : null;
    for (let walked = latest.length; next !== null && walked < PAGES_A_WALK; walked += 1) {
      const turn = [accountId, 'csfloat', surface, givesWay] as const;
      if (walked > 0 && !(await governors.admitReadUnless(...turn))) break;
      const page = await this.read(asked, next);
      // What has ended meanwhile moves the older ones down, so that some are met twice.
      next = page.hasMore ? next + 1 : null;
      observationId = this.keep(page, next);
    }
    return observationId;
  }

  private async read(asked: KeyedConnection, page: number): Promise<PastPage> {
    const { account_id, credential_ref, remote_steam_id } = asked;
    const startedAt = this.context.now();
    const read = await this.context.ports.csfloat.trades
      .getPastTrades(account_id, credential_ref, page)
      .catch(unavailable);
    if (!isStill(this.context, asked)) throw new Error('CSFloat connection changed');
    if (read.kind !== 'ok') throw new Error(csfloatReadReason(read));
    const { trades, hasMore } = read.value;
    const own = trades.filter(({ sellerSteamId, buyerSteamId }) =>
      [sellerSteamId, buyerSteamId].includes(remote_steam_id ?? ''),
    );
    return { asked, startedAt, trades: own, hasMore };
  }

  /** What the record does not know to have ended so. */
  private newsOf({ asked, trades }: PastPage): CsfloatTrade[] {
    return trades.filter(
      ({ tradeId, state }) => this.ledger.trade(asked.account_id, tradeId)?.state_word !== state,
    );
  }

  /** Answers the observation. `nextPage` is where the next walk goes on, null when all was read. */
  private keep(page: PastPage, nextPage: number | null): number {
    const { database, now } = this.context;
    const { account_id: accountId, generation } = page.asked;
    const { startedAt } = page;
    const seen = { accountId, surface, generation, startedAt, pagesWalked: 1 };
    return recordRead(this.context, seen, (observationId) => {
      for (const trade of this.newsOf(page)) {
        this.ledger.publishTrade(accountId, trade, observationId);
      }
      const cursor = { nextPage };
      const coveredThrough = null;
      const at = { accountId, surface, cursor, coveredThrough, observationId, now: now() };
      database.advanceCheckpoint(at);
    });
  }
}
