import { withTimesInZone } from './time/format.ts';

// Set before the sentence of every error that was thrown in the shell.
const CHANNEL_PREFIX =
  /^\s*Error invoking remote method\s*(?:'[^']*'|"[^"]*")\s*:\s*(?:Error:\s*)?/i;

/** The plain sentence of a failure, as a person reads it. */
export function sentenceOf(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error);
  return withTimesInZone(message.replace(CHANNEL_PREFIX, '').trim());
}
