export const TILE_MIN_WIDTH = 132;
export const TILE_GAP = 10;
export const TILE_HEIGHT = 186;
export const ROW_HEIGHT = 64;
const OVERSCAN_ROWS = 2;
const LOAD_MORE_SLACK = 120;
const FEWEST_DRAWN = 20;

export function tileColumns(width: number, minWidth = TILE_MIN_WIDTH, gap = TILE_GAP): number {
  if (!Number.isFinite(width) || width <= 0) return 1;
  return Math.max(1, Math.floor((width + gap) / (minWidth + gap)));
}

/** The first and the last line to draw; the last is -1 when there is none. */
export function rowWindow(
  scrollTop: number,
  viewportHeight: number,
  rowHeight: number,
  rowCount: number,
): { first: number; last: number } {
  if (rowCount === 0) return { first: 0, last: -1 };
  const first = Math.max(0, Math.floor(scrollTop / rowHeight) - OVERSCAN_ROWS);
  const visible = Math.ceil(viewportHeight / rowHeight);
  return { first, last: Math.min(rowCount - 1, first + visible + 2 * OVERSCAN_ROWS) };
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

export interface ExpandedRow {
  position: number;
  /** The height of what it shows below its own row. */
  room: number;
}

/** The positions to draw of a list whose rows are all 64 pixels tall but for one that is open. */
export function drawnRows(
  { scrollTop, height }: { scrollTop: number; height: number },
  rowCount: number,
  expanded: ExpandedRow | null,
): number[] {
  const room = expanded?.room ?? 0;
  const overscan = expanded ? 8 : 5;
  const line = Math.floor(Math.max(0, scrollTop - room) / ROW_HEIGHT);
  const first = Math.max(0, line - overscan);
  const visible = Math.max(FEWEST_DRAWN, Math.ceil(height / ROW_HEIGHT));
  const end = Math.min(rowCount, first + visible + overscan + Math.ceil(room / ROW_HEIGHT));
  const positions = Array.from({ length: Math.max(0, end - first) }, (_, index) => first + index);
  if (expanded === null || (expanded.position >= first && expanded.position < end))
    return positions;
  return expanded.position < first
    ? [expanded.position, ...positions]
    : [...positions, expanded.position];
}
