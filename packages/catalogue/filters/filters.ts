import type { InventoryFilter, ListingFilter } from '#shared/commands/types.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import { type ChipQuery, narrowed, type ResolvedChips, resolveChips } from './chips.ts';

// A filter leaves here as the engine understands it, or as undefined when it restricts nothing.

export function resolveFilter(
  catalogue: CatalogueIndex,
  filter: InventoryFilter = {},
): InventoryFilter | undefined {
  const { search, category, chips, excludeDisplayOnly, ...own } = filter;
  const resolved: InventoryFilter = {
    ...own,
    ...restrict(catalogue, own, { search, category, chips }),
  };
  if (excludeDisplayOnly || own.tradableOnly) {
    const unmarketable = catalogue.unmarketableKeys();
    if (unmarketable.length > 0) resolved.excludeMatchKeys = [...unmarketable];
    resolved.excludeCannotTrade = true;
  }
  return unlessEmpty(resolved);
}

/** The texts that a listing is searched by stay with the engine: they may be listing ids. */
export function resolveListingFilter(
  catalogue: CatalogueIndex,
  { chips, ...own }: ListingFilter = {},
): ListingFilter | undefined {
  return unlessEmpty({ ...own, ...restrict(catalogue, own, { chips }) });
}

/** Adds what a person searches for. Keys that the filter named itself are narrowed, not replaced. */
function restrict(
  catalogue: CatalogueIndex,
  own: Pick<ResolvedChips, 'matchKeys' | 'applied'>,
  query: ChipQuery,
): ResolvedChips {
  const { matchKeys, applied, ...bands } = resolveChips(catalogue, query);
  return {
    ...bands,
    ...(matchKeys && { matchKeys: own.matchKeys ? narrowed(own.matchKeys, matchKeys) : matchKeys }),
    ...(applied && { applied: [...(own.applied ?? []), ...applied] }),
  };
}

function unlessEmpty<Filter extends object>(filter: Filter): Filter | undefined {
  return Object.keys(filter).length > 0 ? filter : undefined;
}
