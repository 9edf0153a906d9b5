import { maskSecrets } from './secrets.ts';

/** What a thrown value says, fit to be stored and shown. */
export function errorText(error: unknown): string {
  return maskSecrets(error instanceof Error ? error.message : String(error));
}

/**
 * Keeps this process running when a promise fails that nobody waits for, which its log then tells,
 * and when nobody reads that log any more.
 */
export function outliveOversights(): void {
  process.on('unhandledRejection', (reason) => {
    const trace = reason instanceof Error ? reason.stack : undefined;
    console.error('Unhandled rejection:', trace ? maskSecrets(trace) : errorText(reason));
  });
  for (const log of [process.stdout, process.stderr]) log.on('error', () => {});
}
