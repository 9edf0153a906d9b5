/** The ways to price every row from the market, in the order of their buttons. */
export const STRATEGIES = {
  instant: {
    icon: 'zap',
    label: 'Sell now',
    description:
      'Price every row to sell into the buy orders as they stand: the first unit of a name at the highest bid, the next at the next unit the orders will take, and so on down the book. A row the orders would not take is left as it is.',
  },
  bid: {
    icon: 'shopping-cart',
    label: 'Top bid',
    description:
      'Price every row at the highest buy order on its market, so it sells to that order at once.',
  },
  undercut: {
    icon: 'arrow-down',
    label: 'Undercut',
    description: 'Price every row one cent under the cheapest listing on its market.',
  },
  float: {
    icon: 'activity',
    label: 'Float price',
    description:
      "Price every row at its float's point on its marketplace's float curve, in the row's currency.",
  },
} as const;

export type StrategyId = keyof typeof STRATEGIES;

export interface AppliedStrategy {
  id: StrategyId;
  priced: number;
  total: number;
  /** In the order in which the reasons first occurred. */
  skipped: readonly (readonly [reason: string, keys: readonly string[]])[];
  /** The rows that were left for want of a book that can price them. */
  bookless: readonly string[];
}

/** `ready` are the rows whose book has come since. */
export function appliedCaption(
  { id, priced, total, skipped }: AppliedStrategy,
  ready: readonly string[] = [],
): string {
  const isReady = new Set(ready);
  const left = skipped.map(
    ([reason, keys]) => [reason, keys.filter((key) => !isReady.has(key)).length] as const,
  );
  return [
    `${STRATEGIES[id].label}: ${priced.toLocaleString()} of ${total.toLocaleString()} priced`,
    ...[...left, ['can be priced now', ready.length] as const].flatMap(([reason, count]) =>
      count > 0 ? `${count.toLocaleString()} ${reason}` : [],
    ),
  ].join(' · ');
}
