import { type KeyedConnection, keyedConnection } from '#engine/db/csfloat/connections.ts';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import type { CsfloatBuyOrder } from '#shared/venues/csfloat.ts';
import { csfloatReadReason, isStill } from '../connection.ts';
import { recordRead } from './observed.ts';

const buyOrderPageLimit = 40;
const buyOrderPageSize = 50;

interface BookWalk {
  pages: number;
  /** By their ids, and null for one that stands there and can't be read. */
  orders: Map<string, CsfloatBuyOrder | null>;
  count: number | null;
}

/** Reads an account's book of buy orders. */
export class CsfloatBuyOrdersReader {
  private readonly ledger: CsfloatLedger;

  constructor(private readonly context: EngineContext) {
    this.ledger = new CsfloatLedger(context.database);
  }

  /** Answers the observation. */
  async sync(accountId: string): Promise<number> {
    const { now } = this.context;
    const asked = keyedConnection(this.context.database, accountId);
    const startedAt = now();
    const walk: BookWalk = { pages: 0, orders: new Map(), count: null };
    const error = asked ? await this.walk(asked, walk).catch(errorText) : 'not-connected';
    const orders = [...walk.orders.values()].filter((order) => order !== null);
    const unreadIds = [...walk.orders.keys()].filter((id) => walk.orders.get(id) === null);
    // One that is new may be what the desk has just asked for, so that nothing is proven absent.
    const isTold = unreadIds.every((id) => this.ledger.buyOrder(accountId, id) !== undefined);
    return recordRead(
      this.context,
      {
        accountId,
        surface: 'csfloat-buy-orders',
        generation: error === null ? (asked?.generation ?? null) : null,
        startedAt,
        pagesWalked: walk.pages,
        totalExpected: isTold ? walk.count : null,
        error,
      },
      (id) => this.ledger.observeBuyOrders(accountId, id, orders, now(), unreadIds),
    );
  }

  /** Answers why the walk is not whole, or null when it is. */
  private async walk(asked: KeyedConnection, walk: BookWalk): Promise<string | null> {
    const { buyOrders: client } = this.context.ports.csfloat;
    const { account_id, credential_ref } = asked;
    while (walk.pages < buyOrderPageLimit) {
      const read = await client.getPage(account_id, credential_ref, walk.pages, buyOrderPageSize);
      walk.pages += 1;
      if (read.kind !== 'ok') return csfloatReadReason(read);
      if (!isStill(this.context, asked)) return 'connection-changed';
      const orders = [
        ...read.value.orders.map((order) => [order.orderId, order] as const),
        ...read.value.unreadIds.map((id) => [id, null] as const),
      ];
      // Who has no order may be told no count.
      const isNew = orders.length === 0 && !this.ledger.hasOrders(account_id, 'BUY');
      const count = read.value.count ?? (isNew ? 0 : null);
      if (count === null || count !== (walk.count ?? count)) return 'count-missing-or-changed';
      walk.count = count;
      const unseen = orders.filter(([id]) => !walk.orders.has(id));
      if (orders.length > 0 && unseen.length === 0) return 'repeated-page';
      for (const [id, order] of unseen) walk.orders.set(id, order);
      if (walk.orders.size === count) return null;
      if (walk.orders.size > count || orders.length === 0) return 'count-mismatch';
    }
    return 'page-budget-exhausted';
  }
}
