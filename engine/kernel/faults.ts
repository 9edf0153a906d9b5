import type { EngineContext } from './context.ts';

/** Writes down what went wrong for an account, unless the record is what went wrong. */
export function noteFault(
  { database, now }: Pick<EngineContext, 'database' | 'now'>,
  accountId: string,
  kind: string,
  detail: object,
): void {
  try {
    database.addEvent(accountId, kind, detail, now());
  } catch {
    // The next fault may find the record in order again.
  }
}
