import { STORAGE_UNIT } from '../items.ts';

/** Prices are cents by currency code. */
export interface Offer {
  key: string;
  defIndex: number;
  tags: string;
  prices: Record<string, number>;
  salePrices?: Record<string, number>;
}

export interface Transaction {
  id: string;
  accountName: string;
  lines: { key: string; defIndex: number; quantity: number; costCents: number }[];
  state: 'open' | 'approved' | 'declined' | 'cancelled' | 'charged';
}

export interface StoreState {
  version: number;
  offers: Offer[];
  transactions: Transaction[];
  delivered: number;
}

export function totalCentsOf({ lines }: Pick<Transaction, 'lines'>): number {
  return lines.reduce((sum, { costCents }) => sum + costCents, 0);
}

const priced = (USD: number, EUR: number) => ({ USD, EUR });

/** One offer is on sale, and the desk's table of entries lacks the last two. */
export function usualStore(): StoreState {
  return {
    version: 7,
    offers: [
      { key: 'casket', defIndex: STORAGE_UNIT, tags: 'Tools', prices: priced(199, 185) },
      { key: 'community_33_key', defIndex: 1394, tags: 'Keys', prices: priced(249, 235) },
      {
        key: 'item 6046',
        defIndex: 6046,
        tags: 'Misc',
        prices: priced(99, 95),
        salePrices: priced(49, 45),
      },
      { key: 'item 6047', defIndex: 6047, tags: 'Misc', prices: priced(99, 95) },
      { key: 'name_tag', defIndex: 1200, tags: 'Tools', prices: priced(199, 185) },
    ],
    transactions: [],
    delivered: 0,
  };
}
