import { plural } from '../../lib/words/text.ts';
import { type PlannedRow, sends } from './plan.ts';

/** How the rows that are shown stand. */
export interface DockCounts {
  sendable: PlannedRow[];
  /** Those of them whose price is sent from here. */
  priceRows: PlannedRow[];
  unpriced: number;
  /** Something else than a price is missing. */
  blocked: number;
  refused: number;
  /** "3 items staged · 1 refused · 1 unpriced". */
  summary: string;
}

export function countRows(rows: readonly PlannedRow[], noun: string): DockCounts {
  const sendable = rows.filter(({ plan }) => sends(plan));
  const priceRows = sendable.filter(({ plan }) => plan.kind === 'price');
  const listed = rows.filter(({ plan }) => plan.kind === 'listed').length;
  const unchanged = rows.filter(({ plan }) => plan.kind === 'unchanged').length;
  const unpriced = rows.filter(({ plan }) => plan.kind === 'unpriced').length;
  const blocked = rows.filter(({ plan }) => plan.kind === 'blocked').length;
  const refused = rows.filter(({ row }) => row.state === 'refused').length;
  const summary = [
    `${plural(rows.length, noun)} staged`,
    ...Object.entries({ refused, listed, unchanged, unpriced, blocked })
      .filter(([, count]) => count > 0)
      .map(([word, count]) => `${count.toLocaleString()} ${word}`),
  ].join(' · ');
  return { sendable, priceRows, unpriced, blocked, refused, summary };
}
