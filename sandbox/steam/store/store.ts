import { STEAM_CHECKOUT_HOST } from '#shared/hosts.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import type { SteamAccount } from '../accounts.ts';
import type { Operation } from '../faults.ts';
import { steamItem } from '../items.ts';
import type { SimulatedMarket } from '../market/market.ts';
import { RESULT } from '../results.ts';
import { read, write } from '../wire/messages.ts';
import type { SteamWorld } from '../world.ts';
import { packSheet } from './packing.ts';
import { type StoreState, type Transaction, totalCentsOf } from './state.ts';

const FIRST_TRANSACTION = 9_100_000_000_000_000_000n;
const FIRST_ITEM = 61_000_000_000;

export type StoreOperation = Extract<Operation, `shop-${string}`>;

interface Order {
  currency?: number;
  line_items?: { item_def_id?: number; quantity?: number; cost_in_local_currency?: string }[];
}

/** The store's end of the game coordinator. */
export class SimulatedStore {
  /** Every message that reached it, the oldest first. */
  readonly heard: { operation: StoreOperation; type: number; body: Buffer }[] = [];
  /** The next message of each of these is answered "busy", and does nothing. */
  readonly refusals: StoreOperation[] = [];
  /** Sent in place of the price sheet. */
  brokenSheet: Buffer | undefined;

  constructor(
    readonly steam: SteamWorld,
    private readonly market: SimulatedMarket,
    readonly state: StoreState,
  ) {
    steam.walletOf = (accountName) => market.account(accountName).wallet;
    this.serve(2500, 'shop-sheet', 'CMsgStoreGetUserData', this.sheet);
    this.serve(2510, 'shop-init', 'CMsgGCStorePurchaseInit', this.init);
    this.serve(2504, 'shop-finalize', 'CMsgGCStorePurchaseFinalize', this.finalize);
    this.serve(2506, 'shop-cancel', 'CMsgGCStorePurchaseCancel', this.cancel);
  }

  transaction({ accountName }: SteamAccount, id: string | undefined): Transaction | undefined {
    return this.state.transactions.find((one) => one.id === id && one.accountName === accountName);
  }

  /** The account's owner answers the checkout. */
  decide(account: SteamAccount, id: string, isApproved: boolean): void {
    const transaction = this.transaction(account, id);
    if (transaction?.state === 'open') transaction.state = isApproved ? 'approved' : 'declined';
  }

  private serve<Asked extends object>(
    type: number,
    operation: StoreOperation,
    name: string,
    act: (account: SteamAccount, asked: Asked) => object,
  ): void {
    this.steam.gameRequests.set(type, async (account, body) => {
      this.heard.push({ operation, type, body });
      const refusal = this.refusals.indexOf(operation);
      if (refusal >= 0) this.refusals.splice(refusal, 1);
      let answer: object = { result: RESULT.busy };
      const isTold = await this.steam.behaviour.perform(operation, () => {
        if (refusal < 0) answer = act.call(this, account, read<Asked>(name, body));
      });
      return isTold ? write(`${name}Response`, answer) : undefined;
    });
  }

  private sheet(_account: SteamAccount, asked: { price_sheet_version?: number }): object {
    const { version, offers } = this.state;
    const answer = { result: RESULT.ok, price_sheet_version: version };
    if (asked.price_sheet_version === version) return answer;
    return { ...answer, price_sheet: this.brokenSheet ?? packSheet(offers) };
  }

  private init({ accountName }: SteamAccount, { currency, line_items = [] }: Order): object {
    const code = currencyCodeOf(currency);
    const lines = line_items.flatMap(({ item_def_id, quantity = 0, cost_in_local_currency }) => {
      const offer = this.state.offers.find(({ defIndex }) => defIndex === item_def_id);
      const costCents = Number(cost_in_local_currency);
      const unitCents = offer?.salePrices?.[code] ?? offer?.prices[code];
      if (!offer || unitCents === undefined || costCents !== unitCents * quantity) return [];
      return [{ key: offer.key, defIndex: offer.defIndex, quantity, costCents }];
    });
    const isInOrder = lines.length > 0 && lines.length === line_items.length;
    if (!isInOrder || currency !== this.market.account(accountName).wallet.currency) {
      return { result: RESULT.invalidParameter };
    }
    const id = String(FIRST_TRANSACTION + BigInt(this.state.transactions.length + 1));
    this.state.transactions.push({ id, accountName, lines, state: 'open' });
    const url = `https://${STEAM_CHECKOUT_HOST}/checkout/begin/${id}`;
    return { result: RESULT.ok, txn_id: id, url };
  }

  private finalize(account: SteamAccount, { txn_id }: { txn_id?: string }): object {
    const transaction = this.transaction(account, txn_id);
    if (transaction?.state !== 'approved') return { result: RESULT.invalidState };
    const { wallet } = this.market.account(account.accountName);
    if (wallet.balanceCents < totalCentsOf(transaction)) return { result: RESULT.fail };
    wallet.balanceCents -= totalCentsOf(transaction);
    transaction.state = 'charged';
    const items = transaction.lines.flatMap(({ defIndex, quantity }) =>
      Array.from({ length: quantity }, () =>
        steamItem(String(FIRST_ITEM + ++this.state.delivered), defIndex),
      ),
    );
    for (const item of items) this.steam.give(account.accountName, item);
    return { result: RESULT.ok, item_ids: items.map(({ id }) => id) };
  }

  private cancel(account: SteamAccount, { txn_id }: { txn_id?: string }): object {
    const transaction = this.transaction(account, txn_id);
    if (!transaction || transaction.state === 'charged' || transaction.state === 'cancelled') {
      return { result: RESULT.invalidState };
    }
    transaction.state = 'cancelled';
    return { result: RESULT.ok };
  }
}
