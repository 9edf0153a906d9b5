import type { HoldingsCounts } from '#shared/answers/portfolio.ts';

interface HeldCounts {
  main: number;
  crated: number;
  listed: number;
  /** What is held in all. A listed item stays in the inventory, so it is counted once. */
  total: number;
}

export function heldCounts(counts: HoldingsCounts): HeldCounts {
  const main = counts.itemsMain + counts.commodityMain;
  const crated = counts.itemsCrated + counts.commodityCrated;
  return {
    main,
    crated,
    listed: counts.itemsListed + counts.commodityListed,
    total: main + crated,
  };
}
