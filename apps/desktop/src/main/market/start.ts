import { AccountBooks } from '#market/account-books.ts';
import type { SteamTurn } from '#market/books/line.ts';
import { type Clock, wallClock } from '#market/clock.ts';
import { MarketDataHost } from '#market/host.ts';
import type { MemberAccess } from '#market/member.ts';
import { PriceKeeper } from '#market/price-keeper.ts';
import { PriceSnapshotRefresher } from '#market/price-refresher.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import { type ShellFetches, userAgent } from '../fetches/fetches.ts';

/** The trader's account with the maker, which opens the curves and the price snapshot. */
export interface MemberAccount extends MemberAccess {
  /** Ends when a saved sign-in has been taken up, or has failed to be. It never fails. */
  started: Promise<void>;
  /** Has the maker asked, in the background, what the member may do. */
  verify(): void;
}

interface MarketStart {
  userData: string;
  fetches: Pick<ShellFetches, 'marketFetch' | 'memberFetch'>;
  member: MemberAccount;
  hasMaker: boolean;
  invoke: AskEngine;
  steamTurn?: SteamTurn;
  /** Tells the window that prices may have changed. */
  announce(): void;
  clock?: Clock;
  /** The program that stores prices in threads of its own. */
  priceThread?: string;
}

export interface Market {
  host: MarketDataHost;
  accountBooks: AccountBooks;
  /** To be called on every change of the member account. */
  memberChanged(): void;
  stop(): Promise<void>;
}

/** Opens the market data and keeps it fresh, all in the background. */
export function startMarket(start: MarketStart): Market {
  const { fetches, member, invoke, announce: onChange, clock = wallClock } = start;
  const log = (...line: unknown[]) => console.warn(...line);
  const host = new MarketDataHost(start.userData, {
    fetch: fetches.marketFetch,
    memberFetch: fetches.memberFetch,
    steamTurn: start.steamTurn,
    userAgent: userAgent(),
    member,
    hasMaker: start.hasMaker,
    onCurveForbidden: () => member.verify(),
    onChange,
    clock,
    log,
    priceThread: start.priceThread,
  });
  host.start();

  const { source, store, curves } = host;
  const keeper = new PriceKeeper(store, start.priceThread);
  const snapshots = new PriceSnapshotRefresher({
    source,
    store,
    keeper,
    member,
    clock,
    onChange,
    log,
  });
  void member.started.then(() => {
    snapshots.start();
    curves.start();
  });

  const accountBooks = new AccountBooks({
    ownBook: async (accountId, name, isFirst) => {
      if (host.oracle) return host.seededAccountBook(accountId, name);
      if (!(await host.turn(isFirst))) throw new Error('Steam lets no order book be read for now');
      return invoke({ type: 'steam.orderBook', accountId, name });
    },
    walletCurrency: async (accountId) => {
      const rows = await invoke({ type: 'portfolio.read', accountIds: [accountId] });
      return rows.find((row) => row.accountId === accountId)?.currency ?? null;
    },
    clock,
  });

  return {
    host,
    accountBooks,
    memberChanged() {
      snapshots.grantChanged();
      curves.grantChanged();
    },
    async stop() {
      snapshots.stop();
      await keeper.stop();
      await host.stop();
    },
  };
}
