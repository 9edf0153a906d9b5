import { maskSecrets } from './secrets.ts';

/** What a thrown value says, fit to be stored and shown. */
export function errorText(error: unknown): string {
  return maskSecrets(error instanceof Error ? error.message : String(error));
}

/** Keeps this process running when a promise fails that nobody waits for, and says so in its log. */
export function outliveForgottenPromises(): void {
  process.on('unhandledRejection', (reason) => {
    const trace = reason instanceof Error ? reason.stack : undefined;
    console.error('Unhandled rejection:', trace ? maskSecrets(trace) : errorText(reason));
  });
}
