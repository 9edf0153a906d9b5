/*
 * Gathers the soak's areas in one table by name, and derives from it the type of the names that
 * exist.
 */
import type { Area } from './area.ts';
import { csfloat } from './csfloat.ts';
import { forms } from './forms.ts';
import { oddAccounts } from './odd-accounts.ts';
import { outages } from './outages.ts';
import { pacing } from './pacing.ts';
import { playing } from './playing.ts';
import { steamBuyOrders } from './steam-buy-orders.ts';
import { steamListings } from './steam-listings.ts';
import { storage } from './storage.ts';
import { store } from './store.ts';
import { transfers } from './transfers.ts';
import { unrest } from './unrest.ts';
import { words } from './words.ts';

/**
 * `satisfies` checks each entry but keeps the exact keys; annotated as `Record<string, Area>`, the
 * table would make `AreaName` plain `string`.
 */
export const AREAS = {
  storage,
  transfers,
  steamListings,
  steamBuyOrders,
  csfloat,
  store,
  pacing,
  outages,
  playing,
  unrest,
  oddAccounts,
  words,
  forms,
} satisfies Record<string, Area>;

export type AreaName = keyof typeof AREAS;
