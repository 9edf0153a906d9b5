import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { CsfloatTrade } from '#shared/venues/csfloat.ts';
import { isStill, type KeyedConnection, keyedConnection } from '../connection.ts';
import { recordRead } from './observed.ts';

// In the order a trade takes them, so that one that moves on during a walk is met twice and never
// missed.
const openCsfloatTradeStates = ['queued', 'pending'];
const pastCsfloatTradeStates = ['verified', 'failed', 'cancelled'];

const tradeHistoryDueMs = 60 * 60_000;

interface TradesWalk {
  requests: number;
  trades: Map<string, CsfloatTrade>;
  /** Past states of which CSFloat gave only a part. */
  truncations: { state: string; count: number; rows: number }[];
}

/** Reads an account's sales and purchases. */
export class CsfloatTradesReader {
  private readonly ledger: CsfloatLedger;

  constructor(private readonly context: EngineContext) {
    this.ledger = new CsfloatLedger(context.database);
  }

  /** Answers the observation. */
  async sync(accountId: string): Promise<number> {
    const { database, now } = this.context;
    const asked = keyedConnection(this.context, accountId);
    const startedAt = now();
    const walk: TradesWalk = { requests: 0, trades: new Map(), truncations: [] };
    let error = asked
      ? await this.walk(asked, walk).catch(() => 'CSFloat trades unavailable')
      : 'Connect CSFloat to observe sales';
    if (asked && !isStill(this.context, asked)) error = 'CSFloat connection changed';
    const seen = {
      accountId,
      surface: 'csfloat-trades',
      generation: asked?.generation ?? 0,
      startedAt,
      pagesWalked: walk.requests,
      totalExpected: error === null ? walk.trades.size : null,
      error,
    };
    return recordRead(this.context, seen, (observationId) => {
      for (const trade of walk.trades.values()) {
        this.ledger.publishTrade(accountId, trade, observationId);
      }
      if (walk.truncations.length === 0) return;
      const payload = { observationId, states: walk.truncations };
      database.addEvent(accountId, 'csfloat-trades-truncated', payload, now());
    });
  }

  /** Answers why the walk is not whole, or null when it is. */
  private async walk(asked: KeyedConnection, walk: TradesWalk): Promise<string | null> {
    const error = await this.readStates(asked, openCsfloatTradeStates, walk);
    if (error !== null || !this.historyDue(asked.account_id, walk.trades)) return error;
    return this.readStates(asked, pastCsfloatTradeStates, walk);
  }

  private async readStates(
    asked: KeyedConnection,
    states: readonly string[],
    walk: TradesWalk,
  ): Promise<string | null> {
    const { trades: client } = this.context.ports.csfloat;
    for (const state of states) {
      walk.requests += 1;
      const read = await client.getTrades(asked.account_id, asked.credential_ref, state);
      if (read.kind !== 'ok') return `CSFloat ${state} trades unavailable`;
      const { trades, count } = read.value;
      if (count !== trades.length) {
        // The far past may be cut off. An open trade that is missed is an item given twice.
        if (openCsfloatTradeStates.includes(state) || trades.length === 0) {
          return `CSFloat ${state} trades truncated`;
        }
        walk.truncations.push({ state, count, rows: trades.length });
      }
      for (const trade of trades) {
        if (trade.state !== state || walk.trades.has(trade.tradeId) || !isParty(asked, trade)) {
          return 'CSFloat trade coverage changed';
        }
        walk.trades.set(trade.tradeId, trade);
      }
    }
    return null;
  }

  /** The past is read once an hour, and at once when an open trade has gone there. */
  private historyDue(accountId: string, seen: ReadonlyMap<string, CsfloatTrade>): boolean {
    if (this.ledger.openTradeIds(accountId).some((tradeId) => !seen.has(tradeId))) return true;
    const everyState = openCsfloatTradeStates.length + pastCsfloatTradeStates.length;
    const lastAt = this.ledger.lastTradesReadAt(accountId, everyState);
    const ageMs = Date.parse(this.context.now()) - Date.parse(lastAt ?? '');
    return !(ageMs >= 0 && ageMs < tradeHistoryDueMs);
  }

  /** Reads one trade and stores it. Answers it with the buyer's token, which is never stored. */
  async syncTrade(
    accountId: string,
    tradeId: string,
  ): Promise<{ observationId: number; trade: CsfloatTrade | null } | null> {
    const { governors, ports, now } = this.context;
    const asked = keyedConnection(this.context, accountId);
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
      return { observationId: recordRead(this.context, { ...seen, error }), trade: null };
    }
    const apply = (id: number) => this.ledger.publishTrade(accountId, read.value, id);
    return { observationId: recordRead(this.context, seen, apply), trade: read.value };
  }
}

function isParty({ remote_steam_id }: KeyedConnection, trade: CsfloatTrade): boolean {
  return trade.sellerSteamId === remote_steam_id || trade.buyerSteamId === remote_steam_id;
}
