import type { TradeOriginClass, TradeStage, TradeSummaryCount } from '#shared/answers/trades.ts';
import { TRADE_STAGE } from './stage.ts';

/** What is left out lets everything pass. */
export interface TradeFilters {
  stage?: TradeStage;
  origin?: TradeOriginClass;
  flow?: 'out' | 'in';
}

/** Null until the engine has counted. */
export type TradeCounts = readonly TradeSummaryCount[] | null;

/** A trade that goes both ways counts as sent and as received. */
export function countOf(counts: TradeCounts, { stage, origin, flow }: TradeFilters) {
  return counts
    ?.filter((row) => !stage || row.stage === stage)
    .filter((row) => !origin || row.origin === origin)
    .filter((row) => !flow || row.flow === flow || row.flow === 'both')
    .reduce((sum, row) => sum + row.count, 0);
}

const TRADE_ORIGIN_CLASS: Readonly<Record<TradeOriginClass, { label: string }>> = {
  marketplace: { label: 'Marketplace' },
  transfers: { label: 'Transfers' },
  other: { label: 'Other' },
};

const CHOICES = { origin: TRADE_ORIGIN_CLASS, stage: TRADE_STAGE };

/** The choices of one list that would find a trade under the other filters, and the chosen one. */
export function offeredChoices(
  list: 'origin' | 'stage',
  counts: TradeCounts,
  filters: TradeFilters,
): { value: string; text: string }[] {
  return Object.entries(CHOICES[list]).flatMap(([value, { label }]) => {
    const count = countOf(counts, { ...filters, [list]: value });
    if (count === 0 && value !== filters[list]) return [];
    return { value, text: count === undefined ? label : `${label} (${count.toLocaleString()})` };
  });
}

export function isFiltered({ stage, origin, flow }: TradeFilters): boolean {
  return Boolean(stage || origin || flow);
}
