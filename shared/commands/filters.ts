import { z } from 'zod';
import { LOCK_KINDS } from '#shared/item-locks.ts';
import {
  accountId,
  fraction,
  localIdText,
  paintSeed,
  searchText,
  textOf,
  whole,
} from './fields.ts';

const matchKey = textOf(0, 64);
const matchKeys = z.array(matchKey).max(20_000);

/** Holdings of these kinds whose float lies in the range, both ends included. */
const wearBand = z.strictObject({
  matchKeys: matchKeys.min(1),
  minWear: fraction,
  maxWear: fraction,
});

const appliedSlot = z.enum(['sticker-slot', 'charm-slot']);

/** Something applied in such a slot, or one of these kits. */
const appliedRequirement = z.union([
  z.strictObject({ slot: appliedSlot }),
  z.strictObject({
    kits: z
      .array(
        z.strictObject({
          slot: appliedSlot,
          kitId: z.int().min(0),
          highlight: z.int().min(0).optional(),
        }),
      )
      .max(20_000),
  }),
]);

/** One unit of the search language. */
export const filterChip = z.strictObject({
  kind: z.enum(['item', 'name', 'category', 'rarity', 'collection', 'norm', 'applied']),
  text: searchText,
  rarityId: textOf(0, 64).optional(),
  quality: z.enum(['stattrak', 'souvenir', 'normal']).optional(),
  op: z.enum(['>', '>=', '<', '<=', '=']).optional(),
  value: fraction.optional(),
});

const listingChip = filterChip.extend({
  kind: filterChip.shape.kind.exclude(['name']),
});

const buyOrderChip = filterChip.extend({
  kind: filterChip.shape.kind.extract(['item', 'category', 'rarity', 'collection']),
});

/** What holdings and listings are both narrowed by. */
const itemFilter = {
  matchKeys: matchKeys.optional(),
  minWear: fraction.optional(),
  maxWear: fraction.optional(),
  paintSeed: paintSeed.optional(),
  wearBands: z.array(wearBand).max(64).optional(),
  applied: z.array(appliedRequirement).max(32).optional(),
};

/** `search`, `category`, `chips` and `excludeDisplayOnly` are for the shell to turn into keys. */
export const inventoryFilterSchema = z.strictObject({
  ...itemFilter,
  search: searchText.optional(),
  location: z.enum(['MAIN', 'CASKET', 'MISSING']).optional(),
  listed: z.boolean().optional(),
  casketId: z.string().optional(),
  category: z.string().optional(),
  tradableOnly: z.boolean().optional(),
  lock: z.enum(LOCK_KINDS).optional(),
  excludeDisplayOnly: z.boolean().optional(),
  excludeMatchKeys: matchKeys.optional(),
  excludeCannotTrade: z.boolean().optional(),
  chips: z.array(filterChip).max(32).optional(),
});

const searchTexts = z.array(searchText).max(32);

export const listingFilterSchema = z.strictObject({
  ...itemFilter,
  venue: z.enum(['STEAM', 'CSFLOAT']).optional(),
  state: textOf(0, 64).optional(),
  search: searchTexts.optional(),
  holdings: z
    .array(
      z.strictObject({
        accountId,
        localId: localIdText,
        assetId: textOf(0, 64).nullish(),
      }),
    )
    .max(250)
    .optional(),
  chips: z.array(listingChip).max(32).optional(),
});

export const buyOrderFilterSchema = z.strictObject({
  search: searchTexts.optional(),
  minWear: fraction.optional(),
  maxWear: fraction.optional(),
  paintSeed: paintSeed.optional(),
  chips: z.array(buyOrderChip).max(32).optional(),
});

/** Each records page reads of it what suits its rows. */
export const recordFilter = z.strictObject({
  search: searchText.optional(),
  state: z.string().optional(),
  eventType: whole.optional(),
});

const accessoryList = z
  .array(z.strictObject({ sId: z.int().min(0) }))
  .max(100)
  .nullable();

/** The whole filter set of a CSFloat buy order: what is null is not asked for. */
export const buyOrderConstraints = z.strictObject({
  minFloat: fraction.nullable(),
  maxFloat: fraction.nullable(),
  paintSeeds: z.array(paintSeed).max(100).nullable(),
  minKeychainPattern: z.int().min(0).nullable(),
  maxKeychainPattern: z.int().min(0).nullable(),
  appliedStickers: accessoryList,
  appliedKeychains: accessoryList,
});

/** The order of match keys, or of match keys with their wear band, that rows are sorted by. */
export const keyOrder = z.array(matchKey).max(25_000).optional();
