import type { Area } from './area.ts';
import { steamBuyOrders } from './steam-buy-orders.ts';
import { steamListings } from './steam-listings.ts';
import { storage } from './storage.ts';

export const AREAS = {
  storage,
  steamListings,
  steamBuyOrders,
} satisfies Record<string, Area>;

export type AreaName = keyof typeof AREAS;
