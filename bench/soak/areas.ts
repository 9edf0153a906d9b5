import type { Area } from './area.ts';
import { csfloat } from './csfloat.ts';
import { steamBuyOrders } from './steam-buy-orders.ts';
import { steamListings } from './steam-listings.ts';
import { storage } from './storage.ts';
import { transfers } from './transfers.ts';

export const AREAS = {
  storage,
  transfers,
  steamListings,
  steamBuyOrders,
  csfloat,
} satisfies Record<string, Area>;

export type AreaName = keyof typeof AREAS;
