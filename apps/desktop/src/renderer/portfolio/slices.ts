import type { CategoryValue } from '#shared/answers/valuation.ts';

const NAMED_SLICES = 7;
const TURN = 2 * Math.PI;

export interface CategorySlice extends Omit<CategoryValue, 'category'> {
  key: string;
  label: string;
  /** The categories that were joined into this one. */
  members: string[];
  /** Its fraction of the ring. */
  share: number;
  /** In radians, clockwise from the top. */
  start: number;
  end: number;
  /** The style token of its colour. */
  variable: string;
}

function sumOf(rows: readonly CategoryValue[], field: 'cents' | 'units'): number {
  return rows.reduce((sum, row) => sum + row[field], 0);
}

/** The categories that are worth something, dearest first. "Other" never stands for just one. */
export function slices(rows: readonly CategoryValue[]): CategorySlice[] {
  const valued = rows
    .filter(({ cents }) => cents > 0)
    .sort((one, other) => other.cents - one.cents || one.category.localeCompare(other.category));
  const total = sumOf(valued, 'cents');
  const joined = valued.length > NAMED_SLICES + 1 ? valued.splice(NAMED_SLICES) : [];
  const parts = valued.map(({ category, ...value }) => ({
    key: category,
    label: category,
    members: [] as string[],
    ...value,
  }));
  if (joined.length > 0) {
    parts.push({
      key: 'other',
      label: `Other (${joined.length})`,
      members: joined.map(({ category }) => category),
      cents: sumOf(joined, 'cents'),
      units: sumOf(joined, 'units'),
      complete: joined.every(({ complete }) => complete),
    });
  }
  let end = 0;
  return parts.map((part, index) => {
    const share = part.cents / total;
    const start = end;
    end += share * TURN;
    return { ...part, share, start, end, variable: `--kv-series-${index + 1}` };
  });
}

export function percentText(share: number): string {
  return share > 0 && share < 0.005 ? '<1%' : `${Math.round(share * 100)}%`;
}

/** The outline of one segment of a ring, as SVG path data. */
export function arcPath(
  cx: number,
  cy: number,
  outer: number,
  inner: number,
  start: number,
  end: number,
): string {
  const sweep = Math.min(TURN, Math.max(0, end - start));
  if (sweep === 0) return '';
  const point = (radius: number, angle: number) =>
    `${(cx + radius * Math.sin(angle)).toFixed(2)} ${(cy - radius * Math.cos(angle)).toFixed(2)}`;
  const outline = (from: number, span: number) => {
    const [to, large] = [from + span, span > Math.PI ? 1 : 0];
    const outside = `M${point(outer, from)} A${outer} ${outer} 0 ${large} 1 ${point(outer, to)}`;
    return `${outside} L${point(inner, to)} A${inner} ${inner} 0 ${large} 0 ${point(inner, from)} Z`;
  };
  // An arc that ends where it began draws nothing, and points are written to two decimals.
  const isClosed = (TURN - sweep) * inner < 0.02;
  if (!isClosed) return outline(start, sweep);
  return `${outline(start, sweep / 2)} ${outline(start + sweep / 2, sweep / 2)}`;
}

export function slug(text: string): string {
  const words = text.toLowerCase().match(/[a-z0-9]+/g);
  return words?.join('-') ?? 'other';
}
