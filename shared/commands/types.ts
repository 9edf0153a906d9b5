import type { z } from 'zod';
import type {
  buyOrderFilterSchema,
  filterChip,
  inventoryFilterSchema,
  listingFilterSchema,
} from './filters.ts';
import type { desktopCommandSchema, runtimeCommandSchema } from './vocabulary.ts';

/** A command that the engine answers. */
export type RuntimeCommand = z.infer<typeof runtimeCommandSchema>;

/** Any command of the desk. */
export type DesktopCommand = z.infer<typeof desktopCommandSchema>;

export type RuntimeCommandType = RuntimeCommand['type'];
export type DesktopCommandType = DesktopCommand['type'];

/** The record of one command: `CommandOf<'inventory.page'>`. */
export type CommandOf<Type extends DesktopCommandType> = Extract<DesktopCommand, { type: Type }>;

export type InventoryFilter = z.infer<typeof inventoryFilterSchema>;
export type ListingFilter = z.infer<typeof listingFilterSchema>;
export type BuyOrderFilter = z.infer<typeof buyOrderFilterSchema>;
export type FilterChip = z.infer<typeof filterChip>;
