import { msOfText } from '#shared/instants.ts';

/**
 * A time that somebody else wrote, in the record's form; null for what is none. Texts of two forms do
 * not sort by time.
 */
export function instantOf(text: string): string | null {
  const time = msOfText(text);
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}

export function later(instant: string, ms: number): string {
  return new Date(Date.parse(instant) + ms).toISOString();
}
