import { maskSecrets } from './secrets.ts';

/** What a thrown value says, fit to be stored and shown. */
export function errorText(error: unknown): string {
  return maskSecrets(error instanceof Error ? error.message : String(error));
}

/** Whether SQLite has found a file that is none of its own, or one whose content is spoilt. */
export function isDamagedDatabase(error: unknown): boolean {
  const { code } = error as { code?: unknown };
  // A spoilt index has a code of its own, SQLITE_CORRUPT_INDEX.
  return /^SQLITE_(NOTADB|CORRUPT)/.test(String(code));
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
