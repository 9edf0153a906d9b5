import { type KeyedConnection, keyedConnection } from '#engine/db/csfloat/connections.ts';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { CsfloatTrade } from '#shared/venues/csfloat.ts';
import { isStill, unavailable } from '../connection.ts';
import { recordRead } from './observed.ts';

/** Trades that have left the open ones are read alone, so many after each look. */
const DEPARTED_A_LOOK = 20;
/** Whoever waits for the open trades does not wait longer for these. */
const DEPARTED_WITHIN_MS = 10_000;

/** Reads an account's sales and purchases. */
export class CsfloatTradesReader {
  private readonly ledger: CsfloatLedger;

  constructor(private readonly context: EngineContext) {
    this.ledger = new CsfloatLedger(context.database);
  }

  /** Reads the open trades, and what became of those that no longer are. Answers the observation. */
  async sync(accountId: string): Promise<number> {
    const asked = keyedConnection(this.context.database, accountId);
    const startedAt = this.context.now();
    const read = asked ? await this.readOpen(asked) : 'Connect CSFloat to observe sales';
    const isRead = typeof read !== 'string';
    const observationId = recordRead(
      this.context,
      {
        accountId,
        surface: 'csfloat-trades',
        generation: asked?.generation ?? 0,
        startedAt,
        pagesWalked: asked ? 1 : 0,
        totalExpected: isRead ? read.length : null,
        error: isRead ? null : read,
      },
      (id) => {
        for (const trade of isRead ? read : []) this.ledger.publishTrade(accountId, trade, id);
      },
    );
    if (isRead) await this.followDeparted(accountId, read, observationId);
    return observationId;
  }

  /** Answers all of them, or why they are not whole: one that is missed is an item given twice. */
  private async readOpen(asked: KeyedConnection): Promise<CsfloatTrade[] | string> {
    const { account_id, credential_ref } = asked;
    const read = await this.context.ports.csfloat.trades
      .getOpenTrades(account_id, credential_ref)
      .catch(unavailable);
    if (!isStill(this.context, asked)) return 'CSFloat connection changed';
    if (read.kind !== 'ok') return 'CSFloat open trades unavailable';
    const { trades, count } = read.value;
    if (count !== trades.length) return 'CSFloat open trades truncated';
    const isOpen = ({ state }: CsfloatTrade) => state === 'queued' || state === 'pending';
    const isWhole = trades.every((trade) => isOpen(trade) && isParty(asked, trade));
    return isWhole ? trades : 'CSFloat trade coverage changed';
  }

  private async followDeparted(
    accountId: string,
    open: readonly CsfloatTrade[],
    observationId: number,
  ): Promise<void> {
    const { clock } = this.context.ports;
    const untilMs = clock.now().getTime() + DEPARTED_WITHIN_MS;
    const shownIds = open.map(({ tradeId }) => tradeId);
    for (const id of this.ledger.departedTradeIds(accountId, shownIds, DEPARTED_A_LOOK)) {
      if (clock.now().getTime() >= untilMs) return;
      // Each stands for itself: whichever cannot be read is asked for again after the next look.
      const read = await this.syncTrade(accountId, id).catch(() => null);
      if (read?.isUnknown) this.ledger.forgetTrade(accountId, id, observationId);
    }
  }

  /** Reads one trade and stores it. Answers it with the buyer's token, which is never stored. */
  async syncTrade(
    accountId: string,
    tradeId: string,
  ): Promise<{ observationId: number; trade: CsfloatTrade | null; isUnknown?: boolean } | null> {
    const { governors, ports, now } = this.context;
    const asked = keyedConnection(this.context.database, accountId);
    if (asked === undefined) return null;
    await governors.admitRead(accountId, 'csfloat', `csfloat-trade:${tradeId}`);
    const startedAt = now();
    const read = await ports.csfloat.trades.getTrade(accountId, asked.credential_ref, tradeId);
    if (!isStill(this.context, asked)) return null;
    const seen = {
      accountId,
      surface: 'csfloat-trade',
      scopeId: tradeId,
      generation: asked.generation,
      startedAt,
      pagesWalked: 1,
    };
    if (read.kind !== 'ok' || read.value.tradeId !== tradeId || !isParty(asked, read.value)) {
      const error = 'CSFloat trade unavailable';
      const isUnknown = read.kind === 'rejected' && read.reason === 'not-found';
      return {
        observationId: recordRead(this.context, { ...seen, error }),
        trade: null,
        isUnknown,
      };
    }
    const apply = (id: number) => this.ledger.publishTrade(accountId, read.value, id);
    return { observationId: recordRead(this.context, seen, apply), trade: read.value };
  }
}

function isParty({ remote_steam_id }: KeyedConnection, trade: CsfloatTrade): boolean {
  return trade.sellerSteamId === remote_steam_id || trade.buyerSteamId === remote_steam_id;
}
