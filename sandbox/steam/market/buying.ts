/*
 * Gives tests short calls for placing, cancelling and following buy orders on a market desk.
 * Commands go in through `rig.ask`, while outcomes are read from the database, so a test sees what
 * the desk has stored.
 */
import { Ledger } from '#engine/db/ledger/ledger.ts';
import { accountId, type MarketDesk } from './desk.ts';

export const CASE = 'Fracture Case';

/** Buy orders on a market desk, as a hosted page asks for them. */
export function buyingOn({ rig, rows }: MarketDesk) {
  const order = (priceTotalCents = 600, quantity = 3, rest: object = {}) =>
    ({
      type: 'buyOrder.create',
      accountId,
      marketHashName: CASE,
      priceTotalCents,
      quantity,
      currency: 1,
      billingState: 'WA',
      ...rest,
    }) as const;
  const action = (id: string) => rig.database.action(id);
  return {
    order,
    action,
    create: (...terms: Parameters<typeof order>) => rig.ask(order(...terms)),
    cancel: (buyOrderId: string, commandId?: string) =>
      rig.ask({ type: 'buyOrder.cancel', accountId, buyOrderId, commandId }),
    goOn: (actionId: string) => rig.ask({ type: 'buyOrder.continue', accountId, actionId }),
    /** State and reason of the one hop of that kind, once it has ended. */
    async ended(kind = 'BUY_ORDER_CREATE', withinMs?: number) {
      // Asks the database anew at each look, newest row first. A row that does not exist yet
      // counts as not ended, so the wait goes on.
      const hop = () =>
        rows<{ state: string; reason: string | null }>(
          `SELECT state, reason FROM work_step WHERE kind = '${kind}' ORDER BY rowid DESC`,
        )[0];
      await rig.until(() => /DONE|FAILED|STOPPED/.test(hop()?.state ?? ''), withinMs);
      return [hop()?.state, hop()?.reason];
    },
    // One text for each order, oldest first, with its state and units: one of three filled ends in
    // ' 1/3'.
    orders: () =>
      rows<{ told: string }>(
        `SELECT state || ' ' || filled || '/' || quantity AS told FROM venue_order
         WHERE side = 'BUY' ORDER BY rowid`,
      ).map(({ told }) => told),
    reserved: () => new Ledger(rig.database).reservedWalletCents(accountId),
  };
}
