import type { EngineContext } from '#engine/kernel/context.ts';
import type { ExecutedTradeRecord, TradeHistoryPage } from '#shared/venues/steam-trades.ts';

const tradeHistoryPagesPerWalk = 5;

/** A place in the history. Reading after it gives older trades. */
export interface HistoryPosition {
  afterTimeSeconds: number;
  afterTradeId: string;
}

export const historyStart: HistoryPosition = { afterTimeSeconds: 0, afterTradeId: '' };

export function unixSeconds(instant: string): number {
  return Math.floor(Date.parse(instant) / 1000);
}

export function historyCursorAfter(trade: ExecutedTradeRecord): HistoryPosition {
  return { afterTimeSeconds: unixSeconds(trade.initiatedAt), afterTradeId: trade.tradeId };
}

/** Steam answered a page that does not follow the position it was asked after. */
export class HistoryStuck extends Error {
  constructor() {
    super('history-cursor-did-not-advance');
  }
}

/** The pages of one walk: how many it may still read, and that each leads on. */
export class HistoryPages {
  /** Every trade of the pages that were taken, in the order they came. */
  readonly trades: ExecutedTradeRecord[] = [];
  walked = 0;
  /** How many trades Steam last said there are. */
  total: number | null = null;
  /** A page was given up to a more urgent read. */
  yielded = false;

  constructor(
    private readonly context: EngineContext,
    private readonly accountId: string,
    private readonly maxTrades: number,
  ) {}

  get areSpent(): boolean {
    return this.walked >= tradeHistoryPagesPerWalk;
  }

  /** Null when the page was given up. */
  async read(
    position: HistoryPosition,
    givesWay?: () => boolean,
  ): Promise<TradeHistoryPage | null> {
    // Whoever began the walk has paid for its first page.
    if (this.walked > 0 && !(await this.admit(givesWay))) {
      this.yielded = true;
      return null;
    }
    const request = { ...position, maxTrades: this.maxTrades };
    const page = await this.context.ports.trade.getTradeHistoryPage(this.accountId, request);
    this.walked += 1;
    this.total = page.totalTrades ?? this.total;
    if (!this.follows(page, position)) throw new HistoryStuck();
    this.trades.push(...page.trades);
    return page;
  }

  private async admit(givesWay: (() => boolean) | undefined): Promise<boolean> {
    const { governors } = this.context;
    const read = [this.accountId, 'steam-web', 'steam-trade-history'] as const;
    if (givesWay) return governors.admitReadUnless(...read, givesWay);
    await governors.admitRead(...read);
    return true;
  }

  private follows({ trades, more }: TradeHistoryPage, position: HistoryPosition): boolean {
    const [first] = trades;
    if (first === undefined) return !more;
    const read = new Set(this.trades.map(({ tradeId }) => tradeId));
    if (trades.some(({ tradeId }) => read.has(tradeId))) return false;
    return (
      position.afterTradeId === '' || unixSeconds(first.initiatedAt) <= position.afterTimeSeconds
    );
  }
}
