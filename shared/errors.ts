import { maskSecrets } from './secrets.ts';

/** What a thrown value says, fit to be stored and shown. */
export function errorText(error: unknown): string {
  return maskSecrets(error instanceof Error ? error.message : String(error));
}
