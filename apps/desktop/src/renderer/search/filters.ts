import type {
  BuyOrderFilter,
  FilterChip,
  InventoryFilter,
  ListingFilter,
} from '#shared/commands/types.ts';
import type { Accessory, ChipKind, SearchChip } from './chip.ts';

const SLOT = { sticker: 'sticker-slot', charm: 'charm-slot' } as const;

export const LISTING_CHIP_KINDS: readonly ChipKind[] = [
  'item',
  'name',
  'wear',
  'float',
  'norm',
  'seed',
  'category',
  'rarity',
  'collection',
  'account',
  'applied',
];

export const BUY_ORDER_CHIP_KINDS: readonly ChipKind[] = [
  'item',
  'name',
  'wear',
  'float',
  'seed',
  'category',
  'rarity',
  'collection',
  'account',
];

const BROWSED_KINDS = ['weapon', 'type', 'collection', 'rarity'] as const;

export const ITEM_BROWSE_CHIP_KINDS: readonly ChipKind[] = ['item', 'name', ...BROWSED_KINDS];

type ChipsFilter = InventoryFilter & { chips: FilterChip[] };

/** What the inventory reads are asked for. Names and catalogue facts go as chips for the shell. */
export function chipsToFilter(chips: readonly SearchChip[]): ChipsFilter {
  const filter: ChipsFilter = { chips: [] };
  for (const chip of chips) narrow(filter, chip);
  return filter;
}

function narrow(filter: ChipsFilter, chip: SearchChip): void {
  switch (chip.kind) {
    case 'wear':
    case 'float':
      if (chip.minWear !== undefined) filter.minWear = Math.max(chip.minWear, filter.minWear ?? 0);
      if (chip.maxWear !== undefined) filter.maxWear = Math.min(chip.maxWear, filter.maxWear ?? 1);
      return;
    case 'seed':
      if (chip.value !== undefined) filter.paintSeed = chip.value;
      return;
    case 'where':
      if (chip.listed) {
        filter.listed = true;
      } else if (chip.location) {
        filter.location = chip.location;
        delete filter.casketId;
      }
      return;
    case 'unit':
      if (chip.casketId) Object.assign(filter, { location: 'CASKET', casketId: chip.casketId });
      return;
    case 'lock':
      if (chip.lock) filter.lock = chip.lock;
      return;
    case 'tradable':
      filter.tradableOnly = true;
      return;
    case 'applied':
      if (chip.accessory) requireSlot(filter, SLOT[chip.accessory]);
      else filter.chips.push(hostChip(chip, chip.kind));
      return;
    case 'norm':
      if (chip.op && chip.value !== undefined) filter.chips.push(hostChip(chip, chip.kind));
      return;
    case 'category':
      if (chip.quality) filter.chips.push(hostChip(chip, chip.kind));
      return;
    case 'rarity':
    case 'item':
    case 'name':
    case 'collection':
      filter.chips.push(hostChip(chip, chip.kind));
      return;
    // Accounts choose whose holdings are read; weapons and types belong to the items page.
    case 'account':
    case 'weapon':
    case 'type':
      return;
  }
}

function requireSlot(filter: ChipsFilter, slot: (typeof SLOT)[Accessory]): void {
  const { applied = [] } = filter;
  const present = applied.some((required) => 'slot' in required && required.slot === slot);
  filter.applied = present ? applied : [...applied, { slot }];
}

function hostChip(
  { text, rarityId, quality, op, value }: SearchChip,
  kind: FilterChip['kind'],
): FilterChip {
  return {
    kind,
    text,
    ...(rarityId !== undefined && { rarityId }),
    ...(quality !== undefined && { quality }),
    ...(op !== undefined && { op }),
    ...(value !== undefined && { value }),
  };
}

export function chipsToListingFilter(chips: readonly SearchChip[]): ListingFilter {
  return marketFilter(chips, LISTING_CHIP_KINDS);
}

export function chipsToBuyOrderFilter(chips: readonly SearchChip[]): BuyOrderFilter {
  return marketFilter(chips, BUY_ORDER_CHIP_KINDS) as BuyOrderFilter;
}

/** Listings and orders are searched by name in the engine, so names leave the chips. */
function marketFilter(chips: readonly SearchChip[], kinds: readonly ChipKind[]) {
  const filter = chipsToFilter(chips.filter(({ kind }) => kinds.includes(kind)));
  const { minWear, maxWear, paintSeed, applied } = filter;
  const search = filter.chips.filter(({ kind }) => kind === 'name').map(({ text }) => text);
  const others = filter.chips.filter(isNoName);
  return {
    ...(minWear !== undefined && { minWear }),
    ...(maxWear !== undefined && { maxWear }),
    ...(paintSeed !== undefined && { paintSeed }),
    ...(search.length > 0 && { search }),
    ...(applied && { applied }),
    ...(others.length > 0 && { chips: others }),
  };
}

type MarketChip = FilterChip & { kind: Exclude<FilterChip['kind'], 'name'> };

function isNoName(chip: FilterChip): chip is MarketChip {
  return chip.kind !== 'name';
}

type BrowseChip = Pick<SearchChip, 'text' | 'rarityId'> & { kind: (typeof BROWSED_KINDS)[number] };

/** What the catalogue's skins are browsed by. */
export function browseChips(chips: readonly SearchChip[]): BrowseChip[] {
  return chips.flatMap((chip) => {
    const kind = BROWSED_KINDS.find((browsed) => browsed === chip.kind);
    const { text, rarityId } = chip;
    return kind ? [{ kind, text, ...(rarityId !== undefined && { rarityId }) }] : [];
  });
}

/** The accounts to read: those that chips name, or the whole scope, in the scope's order. */
export function chipAccounts(chips: readonly SearchChip[], scope: readonly string[]): string[] {
  const named = new Set(
    chips.filter(({ kind }) => kind === 'account').map(({ accountId }) => accountId),
  );
  const narrowed = scope.filter((accountId) => named.has(accountId));
  return narrowed.length > 0 ? narrowed : [...scope];
}
