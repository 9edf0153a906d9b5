export type WearBand = 0 | 1 | 2 | 3 | 4;

/** In band order. A float belongs to the first tier whose `max` is above it. */
export const WEAR_TIER_LIMITS = [
  { band: 0, code: 'FN', label: 'Factory New', max: 0.07 },
  { band: 1, code: 'MW', label: 'Minimal Wear', max: 0.15 },
  { band: 2, code: 'FT', label: 'Field-Tested', max: 0.38 },
  { band: 3, code: 'WW', label: 'Well-Worn', max: 0.45 },
  // Above 1, so that a float of exactly 1 is Battle-Scarred.
  { band: 4, code: 'BS', label: 'Battle-Scarred', max: 1.01 },
] as const satisfies readonly { band: WearBand; code: string; label: string; max: number }[];

/** The wear band of a float; null where the item has none. */
export function wearBandOf(float: number | null): WearBand | null {
  if (float === null) return null;
  return WEAR_TIER_LIMITS.find(({ max }) => float < max)?.band ?? 4;
}

/** SQL written in this code base, as the record's `sql` tag makes it. */
type Sql = string & { readonly sql: true };

/** The same of a float column. */
export function wearBandSql(column: Sql): Sql {
  const tiers = WEAR_TIER_LIMITS.slice(0, -1).map(
    ({ band, max }) => `WHEN ${column}<${max} THEN ${band}`,
  );
  return `CASE WHEN ${column} IS NULL THEN NULL ${tiers.join(' ')} ELSE 4 END` as Sql;
}

/** The match key with the wear band behind it, so that copies of one skin are priced apart. */
export function bandKey(matchKey: string, wearBand: WearBand | null): string {
  return `${matchKey}@${wearBand ?? ''}`;
}

export function bandKeySql(matchKey: Sql, wearColumn: Sql): Sql {
  return `${matchKey} || '@' || IFNULL(${wearBandSql(wearColumn)}, '')` as Sql;
}
