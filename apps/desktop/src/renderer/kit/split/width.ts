export const INSPECTOR_DEFAULT_WIDTH = 320;
export const INSPECTOR_MIN_WIDTH = 280;
export const INSPECTOR_MAX_WIDTH = 720;
const INSPECTOR_KEY_STEP = 16;

/** Each layout leaves its main pane a least width, and remembers the inspector's by itself. */
export const LAYOUTS = {
  grouped: { mainMinWidth: 480, widthKey: 'kestrova.inventory.inspector-width.grouped' },
  tiles: { mainMinWidth: 300, widthKey: 'kestrova.inventory.inspector-width.tiles' },
  listings: { mainMinWidth: 300, widthKey: 'kestrova.listings.inspector-width' },
  trades: { mainMinWidth: 420, widthKey: 'kestrova.trades.inspector-width' },
} as const;

export type SplitLayout = keyof typeof LAYOUTS;

export function readInspectorWidth(stored: string | null): number {
  const width = stored?.trim() ? Number(stored) : Number.NaN;
  return width >= INSPECTOR_MIN_WIDTH && width <= INSPECTOR_MAX_WIDTH
    ? Math.round(width)
    : INSPECTOR_DEFAULT_WIDTH;
}

/** The width that can be had; `room` is what list and inspector share. */
export function clampInspectorWidth(width: number, room: number, layout: SplitLayout): number {
  const most = Number.isFinite(room)
    ? Math.min(INSPECTOR_MAX_WIDTH, room - LAYOUTS[layout].mainMinWidth)
    : INSPECTOR_MAX_WIDTH;
  const wanted = Number.isFinite(width) ? width : INSPECTOR_DEFAULT_WIDTH;
  return Math.round(Math.max(INSPECTOR_MIN_WIDTH, Math.min(most, wanted)));
}

/** Where a key takes the divider; null for keys that do not move it. */
export function widthAfterKey(key: string, width: number): number | null {
  switch (key) {
    case 'ArrowLeft':
      return width + INSPECTOR_KEY_STEP;
    case 'ArrowRight':
      return width - INSPECTOR_KEY_STEP;
    case 'Home':
      return INSPECTOR_MIN_WIDTH;
    case 'End':
      return INSPECTOR_MAX_WIDTH;
    case 'Enter':
      return INSPECTOR_DEFAULT_WIDTH;
    default:
      return null;
  }
}
