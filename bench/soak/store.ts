/*
 * Buys storage units in the simulated store and checks that charges, ledger and reservations
 * agree. A turn either starts a purchase or, while one is open, may cancel it, and checkout
 * windows are answered by a handler set up at the start. Each buy tops up the wallet and may plant
 * failures before the desk hears of it. The judge reads the shop's transactions on one side and
 * the desk's database on the other.
 */
import { economicEvents } from '#engine/db/ledger/postings.ts';
import { openPurchases, type StorePurchaseRow } from '#engine/db/purchases/purchases.ts';
import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import { totalCentsOf } from '#sandbox/steam/store/state.ts';
import { isOpenPurchase } from '#shared/answers/store.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import type { Area } from './area.ts';

const STEPS = ['shop-init', 'shop-finalize', 'shop-cancel'] as const;
/**
 * Used both for the shop's offers and for the purchase lines, so the two agree on what a unit
 * costs.
 */
const UNIT_CENTS = { USD: 199, JPY: 30_000 };
const STUCK_AFTER_MS = 2 * 60_000;

const RESERVED = `
  SELECT ref_id FROM reservation
  WHERE account_id = ? AND ref_kind = 'STORE_PURCHASE' AND state = 'ACTIVE' ORDER BY 1`;
const PURCHASES = `SELECT command_id FROM work_step WHERE account_id = ? AND kind = 'STORE_INIT'`;

/**
 * Purchases in the CS2 store, one after another on each account. They buy storage units, which no
 * other area moves: a delivery that Steam did not name is proven by counting.
 */
export const store: Area = ({ rig, random, pick, commandId, ask }) => {
  const { steam, market, store: shop } = rig.world;

  for (const offer of shop.state.offers)
    if (offer.defIndex === STORAGE_UNIT) offer.prices = UNIT_CENTS;

  rig.checkouts.onOpen = async (window) => {
    // This one draw also settles the answer further down: 3% stay open, 7% are declined, 10%
    // closed and 80% approved.
    const fate = random();
    // Now and then nobody is at the desk.
    if (fate < 0.03) return;
    await rig.clock.sleep(random() * 4000);
    window.end(fate < 0.1 ? 'declined' : fate < 0.2 ? 'closed' : 'approved');
  };

  const trouble = () => {
    // The steps draw separately, 5% for a refusal and 12% for a failure, so a purchase gets
    // through all three without new trouble about 57% of the time (0.83 cubed).
    for (const step of STEPS) {
      const fate = random();
      if (fate < 0.05) shop.refusals.push(step);
      else if (fate < 0.17)
        steam.behaviour.arrange(step, pick(['lost', 'silent', 'late']) ?? 'lost');
    }
  };

  const cancel = ({ id: purchaseId, accountId }: StorePurchaseRow) =>
    ask({ type: 'store.cancel', accountId, purchaseId });

  async function buy(accountId: string): Promise<void> {
    const quantity = random() < 0.2 ? 2 : 1;
    const { wallet } = market.account(accountId);
    // The wallet must be in dollars or yen. For another currency the price would be undefined and
    // the balance below would become NaN.
    const unitPriceCents = UNIT_CENTS[currencyCodeOf(wallet.currency) as keyof typeof UNIT_CENTS];
    const line = {
      entryKey: 'casket',
      defIndex: STORAGE_UNIT,
      quantity,
      unitPriceCents,
    };
    const request = {
      type: 'store.buy' as const,
      commandId: commandId(),
      accountId,
      lines: [line],
    };
    // Adds exactly what the purchase costs, such as 398 cents for two units in dollars, so that
    // money is not what stops it.
    wallet.balanceCents += quantity * unitPriceCents;
    trouble();
    // Without a sheet the purchase is refused, and that is heard.
    await rig.send({ type: 'store.refresh', accountId }).catch(() => {});
    ask(request);
    // The repeat carries the same commandId, like a second click on one button, so it is still the
    // same purchase.
    if (random() < 0.1) ask(request);
  }

  function judgeAccount(accountId: string): string[] {
    const { database } = rig;
    const ids = (query: string) =>
      database.raw.prepare<[string], string>(query).pluck().all(accountId);
    // Id and amount are joined into one text, so a wrong amount counts as a mismatch too: 398
    // posted for a charge of 199 gives two faults, one from each side.
    const posted = economicEvents(database, accountId)
      .filter(({ kind }) => kind === 'STORE_PURCHASE')
      .map((row) => `${row.order_id} for ${row.amount_cents}`);
    const charged = shop.state.transactions
      .filter((one) => one.accountName === accountId && one.state === 'charged')
      .map((one) => `${one.id} for ${totalCentsOf(one)}`);
    // Starts from the commands that have a STORE_INIT step and keeps those still open. They must
    // match the active reservations exactly, as the last two checks below show.
    const open = ids(PURCHASES).filter((id) =>
      isOpenPurchase(rig.services.inGameStore.purchase(id)),
    );
    const reserved = ids(RESERVED);
    const lacking = (these: string[], those: string[], verdict: string) =>
      these.filter((one) => !those.includes(one)).map((one) => `${one} ${verdict}`);
    return [
      ...lacking(posted, charged, 'is in the ledger and was not charged'),
      ...lacking(charged, posted, 'was charged and is not in the ledger'),
      ...lacking(reserved, open, 'has ended and still reserves money'),
      ...lacking(open, reserved, 'is open and reserves no money'),
    ];
  }

  return {
    moves: {
      shop: {
        weight: 2,
        play({ accountName }) {
          const [open] = openPurchases(rig.database, accountName);
          // Nothing is bought while a purchase is open, which keeps to one after another. The turn
          // does not wait for buy to finish.
          if (!open) return void buy(accountName);
          const ageMs = rig.clock.now().getTime() - Date.parse(open.init.created_at);
          // Past two minutes the cancel is certain, before that it comes in one turn out of five.
          if (ageMs > STUCK_AFTER_MS || random() < 0.2) cancel(open);
        },
      },
    },
    windDown() {
      // Empties the array in place, because the shop holds on to this same one.
      shop.refusals.length = 0;
      for (const id of rig.accountIds) openPurchases(rig.database, id).forEach(cancel);
    },
    judge: () => rig.accountIds.flatMap(judgeAccount),
  };
};
