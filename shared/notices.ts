/** The channel on which the shell tells its pages what changed. */
export const CHANGE_CHANNEL = 'trading:changed';

/** Names what changed and never carries rows: whoever shows them reads again. */
export interface ChangeNotification {
  kind: 'changed';
  /** An account of the engine, or one of the shell's own areas, such as "catalogue". */
  accountId: string;
  surfaces: string[];
  at: string;
}

const MOST_SURFACES = 16;

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** The notice with nothing but its own fields, or none when the payload is not one. */
export function asChangeNotification(payload: unknown): ChangeNotification | undefined {
  if (typeof payload !== 'object' || payload === null) return undefined;
  const { kind, accountId, surfaces, at } = payload as Record<string, unknown>;
  if (kind !== 'changed' || !isFilledText(accountId) || !isFilledText(at)) return undefined;
  if (!Array.isArray(surfaces) || surfaces.length > MOST_SURFACES) return undefined;
  return surfaces.every(isFilledText)
    ? { kind, accountId, surfaces: [...surfaces], at }
    : undefined;
}
