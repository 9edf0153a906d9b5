import type { ItemPageAnswer } from '#shared/answers/market-data.ts';

export const NOT_HELD = 'Not held';

/** "3 held · 2 accounts · 1 in storage". */
export function holdingLine({ holdings }: Pick<ItemPageAnswer, 'holdings'>): string {
  const sum = (field: 'quantity' | 'storage' | 'listed') =>
    holdings.reduce((units, holding) => units + holding[field], 0);
  if (sum('quantity') === 0) return NOT_HELD;
  const accounts = new Set(holdings.map(({ accountId }) => accountId)).size;
  const counts: [number, string][] = [
    [sum('quantity'), 'held'],
    [accounts > 1 ? accounts : 0, 'accounts'],
    [sum('storage'), 'in storage'],
    [sum('listed'), 'listed'],
  ];
  return counts
    .flatMap(([count, what]) => (count > 0 ? `${count.toLocaleString()} ${what}` : []))
    .join(' · ');
}
