import type { Area } from './area.ts';
import { storage } from './storage.ts';

export const AREAS = {
  storage,
} satisfies Record<string, Area>;

export type AreaName = keyof typeof AREAS;
