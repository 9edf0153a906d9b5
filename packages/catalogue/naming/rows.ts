import type { CatalogueFields, Named } from '#shared/answers/catalogue.ts';
import type { NamedTrade, NamedTradeDetail } from '#shared/answers/named.ts';
import type { TradeEntryDetail, TradeListRow } from '#shared/answers/trades.ts';
import type { CatalogueIndex } from '../catalogue-index.ts';
import type { CatalogueEntry } from '../entries.ts';
import { pictureOf } from '../pictures.ts';
import { entryByName, type KnownItems } from './known-items.ts';
import { displayNameOf, fallbackName, marketHashNameOf } from './names.ts';

/** What a row of the engine says of its item. */
export interface UnnamedRow {
  /** Empty when the record does not know the item. */
  matchKey: string;
  paintWear?: number | null;
  /** The lowest float, in a row that stands for several items. */
  minWear?: number | null;
  defIndex?: number | null;
  paintIndex?: number | null;
  quality?: number | null;
}

/** Names a row by its match key. A key that the catalogue lacks is noted, to be looked up. */
export function enrich<Row extends UnnamedRow>(
  { catalogue, csfloat }: Pick<KnownItems, 'catalogue' | 'csfloat'>,
  row: Row,
): Named<Row> {
  const { matchKey } = row;
  const float = row.paintWear ?? row.minWear ?? null;
  const csfloatSupport = matchKey ? csfloat.support(matchKey) : null;
  const lookup = catalogue.lookup(matchKey);
  // The maker may tell more of what has no more than a name.
  if (matchKey) catalogue.noteMiss(matchKey, 'reason' in lookup ? lookup.reason : undefined);
  if (lookup.kind === 'unresolved') {
    const name = fallbackName({
      defIndex: row.defIndex ?? 0,
      paintIndex: row.paintIndex ?? null,
      quality: row.quality ?? 0,
      float,
    });
    const { reason: unresolved } = lookup;
    return withFields(row, UNKNOWN, { matchKey, name, unresolved, csfloatSupport });
  }
  const { entry } = lookup;
  return withFields(row, UNKNOWN, descriptionOf(catalogue, entry), {
    matchKey,
    name: displayNameOf(entry, float),
    skinPhase: entry.phase,
    marketHashName: entry.marketable === false ? null : marketHashNameOf(entry, float),
    csfloatSupport,
  });
}

/** A spread does the same, ten times slower, and a page has hundreds of rows. */
function withFields<Row>(row: Row, ...fields: Partial<CatalogueFields>[]): Named<Row> {
  return Object.assign({}, row, ...fields);
}

/** What is said of an item of which nothing is known. */
const UNKNOWN = {
  matchKey: '',
  skinPhase: null,
  marketHashName: null,
  category: null,
  rarity: null,
  collection: null,
  imageUrl: null,
  unresolved: null,
  minFloat: null,
  maxFloat: null,
  csfloatSupport: null,
  catalogueMarketable: null,
} as const satisfies Omit<CatalogueFields, 'name'>;

/** What is the same for every copy of the item. */
function descriptionOf(catalogue: CatalogueIndex, entry: CatalogueEntry) {
  const { category, rarity, minFloat, maxFloat, marketable } = entry;
  const collection = catalogue.collection(entry.collectionId);
  return {
    category,
    rarity,
    minFloat,
    maxFloat,
    collection: collection && { id: collection.id, name: collection.name },
    imageUrl: pictureOf(entry),
    catalogueMarketable: marketable,
  };
}

function namedByMarket(items: KnownItems, name: string): CatalogueFields {
  const entry = entryByName(items, name);
  const description = entry && descriptionOf(items.catalogue, entry);
  return { ...UNKNOWN, ...description, name, marketHashName: name };
}

export interface ListedRow extends UnnamedRow {
  hashName?: string | null;
  /** Null for what belongs to another game, whose names say nothing here. */
  assetId?: string | null;
}

/** Names an item by its match key, or as the market does where nobody has told more of it. */
export function enrichListed<Row extends ListedRow>(items: KnownItems, row: Row): Named<Row> {
  const { matchKey, hashName, assetId } = row;
  if (matchKey || !hashName || assetId === null) return enrich(items, row);
  const key = entryByName(items, hashName)?.key ?? '';
  return withFields(row, namedByMarket(items, hashName), { matchKey: key });
}

export interface WorkRow extends UnnamedRow {
  /** The market's name of the item, in work on something that the record holds no item for. */
  hashName: string | null;
}

export function enrichWork<Row extends WorkRow>(items: KnownItems, row: Row): Named<Row> {
  const { hashName } = row;
  if (hashName === null) return enrich(items, row);
  return withFields(row, UNKNOWN, {
    name: hashName || 'A buy order',
    marketHashName: hashName || null,
    imageUrl: pictureOf(entryByName(items, hashName)),
  });
}

interface TradedRow extends Omit<UnnamedRow, 'matchKey'> {
  matchKey?: string;
  hashName?: string | null;
}

/** Names what was traded: by its match key, else by what the market called it. */
export function enrichTradeItem<Row extends TradedRow>(items: KnownItems, row: Row): Named<Row> {
  const { matchKey, hashName } = row;
  if (matchKey) {
    const named = enrich(items, { ...row, matchKey });
    if (!named.unresolved || !hashName) return named;
    return withFields(row, namedByMarket(items, hashName), { matchKey });
  }
  if (hashName) return withFields(row, namedByMarket(items, hashName));
  return withFields(row, UNKNOWN, { name: 'Unknown item', unresolved: 'no-identity' });
}

export function enrichTradeRow(items: KnownItems, row: TradeListRow): NamedTrade {
  const { second } = row;
  return { ...enrichTradeItem(items, row), second: second && enrichTradeItem(items, second) };
}

export function enrichTradeEntry(items: KnownItems, entry: TradeEntryDetail): NamedTradeDetail {
  return {
    ...enrichTradeItem(items, entry),
    groups: entry.groups.map((group) => enrichTradeItem(items, group)),
    csfloat: entry.csfloat.map((trade) => enrichTradeItem(items, trade)),
  };
}
