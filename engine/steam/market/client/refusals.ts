import type { AmbiguousAnswer } from '#shared/venues/mutation.ts';

type NotNow = Pick<AmbiguousAnswer, 'retryAfterMs' | 'untilConfirmed'>;

/** Steam's words for a sale that it would take later, by what tells them from all others. */
const SALES_PUT_OFF: readonly (readonly [words: string, notNow: NotNow])[] = [
  ['too many listings pending confirmation', { retryAfterMs: 0, untilConfirmed: true }],
  ['until your previous action completes', { retryAfterMs: null }],
  ['problem listing your item', { retryAfterMs: null }],
  ["game's item server", { retryAfterMs: null }],
];

export function saleNotNow(said: string | undefined): NotNow {
  return SALES_PUT_OFF.find(([words]) => said?.includes(words))?.[1] ?? {};
}

/** Whether Steam says that it found no such item that can be sold. One that was made anew has another id. */
export function saysNoSuchItem(said: string | null | undefined): boolean {
  return /no longer in your inventory|not allowed to be traded/.test(said ?? '');
}

/** Steam's codes for a price change that it would take later. */
const PRICES_PUT_OFF = new Set<number | null>([10, 40, 44, 84]);

export function priceNotNow(code: number | null): NotNow {
  return PRICES_PUT_OFF.has(code) ? { retryAfterMs: null } : {};
}

/** After too many purchases that nobody confirmed, Steam wants a few minutes of peace. */
const PURCHASES_REST = { code: 84, retryAfterMs: 5 * 60_000 };

export function purchaseNotNow(code: number): NotNow {
  return code === PURCHASES_REST.code ? { retryAfterMs: PURCHASES_REST.retryAfterMs } : {};
}
