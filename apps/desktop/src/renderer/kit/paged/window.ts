export const TILE_MIN_WIDTH = 132;
export const TILE_GAP = 10;
export const TILE_HEIGHT = 186;
export const ROW_HEIGHT = 64;
const OVERSCAN_LINES = 2;
const LOAD_MORE_SLACK = 120;
const FEWEST_DRAWN = 20;

export function tileColumns(width: number, minWidth = TILE_MIN_WIDTH, gap = TILE_GAP): number {
  if (!Number.isFinite(width) || width <= 0) return 1;
  return Math.max(1, Math.floor((width + gap) / (minWidth + gap)));
}

/** The lines to draw: those in and near the viewport, and the one that holds the focus. */
export function drawnLines(
  { scrollTop, height, hasLeapt }: Sight,
  lineHeight: number,
  count: number,
  focused = 0,
): number[] {
  const overscan = hasLeapt ? 0 : OVERSCAN_LINES;
  const first = Math.max(0, Math.floor(scrollTop / lineHeight) - overscan);
  const end = first + linesInSight(scrollTop, height, lineHeight) + 2 * overscan;
  return positions(first, end, count, [focused]);
}

/** Whether the scroll has come close enough to the end to read on. */
export function nearEnd(
  scrollTop: number,
  clientHeight: number,
  scrollHeight: number,
  slack = LOAD_MORE_SLACK,
): boolean {
  if (!(clientHeight > 0) || !Number.isFinite(scrollTop) || !Number.isFinite(scrollHeight)) {
    return false;
  }
  return scrollHeight - scrollTop - clientHeight <= slack;
}

export interface Sight {
  scrollTop: number;
  height: number;
  /** What is in sight has just come, so it is drawn ahead of what surrounds it. */
  hasLeapt?: boolean;
}

export interface ExpandedRow {
  position: number;
  /** The height of what it shows below its own row. */
  room: number;
}

/** The positions to draw of a list whose rows are all of one height but for one that is open. */
export function drawnRows(
  { scrollTop, height, hasLeapt }: Sight,
  count: number,
  expanded: ExpandedRow | null,
  focused = 0,
  rowHeight = ROW_HEIGHT,
): number[] {
  const room = expanded?.room ?? 0;
  const overscan = hasLeapt ? 0 : expanded ? 8 : 5;
  const line = Math.floor(Math.max(0, scrollTop - room) / rowHeight);
  const first = Math.max(0, line - overscan);
  const inSight = linesInSight(scrollTop, height, rowHeight);
  const visible = Math.max(hasLeapt ? 0 : FEWEST_DRAWN, inSight);
  const end = first + visible + overscan + Math.ceil(room / rowHeight);
  return positions(first, end, count, [focused, expanded?.position ?? focused]);
}

/** Between two lines, a part of one more is in sight. */
function linesInSight(scrollTop: number, height: number, lineHeight: number): number {
  return Math.ceil(height / lineHeight) + (scrollTop > 0 ? 1 : 0);
}

/** From `first` up to `end`, as far as the list goes, with those that are always drawn. */
function positions(first: number, end: number, count: number, always: number[]): number[] {
  const length = Math.max(0, Math.min(end, count) - first);
  const near = Array.from({ length }, (_, index) => first + index);
  const others = always.filter((position) => position < count);
  return [...new Set([...others, ...near])].sort((left, right) => left - right);
}
