import { createHash } from 'node:crypto';
import { knownAccountIds } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { latestCompleteObservationForScope } from '#engine/db/reads/observations.ts';
import { revisionMarks } from '#engine/db/reads/revisions.ts';

const MOST_ACCOUNTS = 32;
const LARGEST_PAGE = 250;
const USUAL_PAGE = 100;
const LARGEST_ANSWER_BYTES = 1024 * 1024;

/** The accounts a read is about, in one order, so that every way to name them asks the same. */
export function distinctScopeAccounts(
  record: RecordConnection,
  accountIds: readonly string[],
): string[] {
  const accounts = [...new Set(accountIds)].sort();
  if (
    accounts.length === 0 ||
    accounts.length > MOST_ACCOUNTS ||
    accounts.length !== accountIds.length
  ) {
    throw new Error('accountIds must name 1–32 distinct accounts');
  }
  if (knownAccountIds(record, accounts).length !== accounts.length) {
    throw new Error('Unknown account in scope');
  }
  return accounts;
}

export function pageSizeOf(pageSize: number | undefined, largest = LARGEST_PAGE): number {
  if (pageSize === undefined) return USUAL_PAGE;
  if (!Number.isInteger(pageSize) || pageSize < 1 || pageSize > largest) {
    throw new Error(`pageSize must be between 1 and ${largest}`);
  }
  return pageSize;
}

export function sha256Json(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}

/** Names the latest whole read of each account's inventory. */
export function inventoryFingerprint(
  record: RecordConnection,
  accounts: readonly string[],
): string {
  const latest = (account: string) =>
    latestCompleteObservationForScope(record, account, 'account', null, 'gc-inventory')?.id ?? 0;
  return accounts.map((account) => `${account}:${latest(account)}`).join('|');
}

/** Changes with every write that a page over these accounts could show. */
export function revisionOf(record: RecordConnection, accounts: readonly string[]): string {
  return sha256Json([revisionMarks(record, accounts), inventoryFingerprint(record, accounts)]);
}

/** Whether the window can take an answer in one piece. */
export function isWithinBound(answer: unknown): boolean {
  return Buffer.byteLength(JSON.stringify(answer)) <= LARGEST_ANSWER_BYTES;
}

export function boundResponse<Answer>(answer: Answer): Answer {
  if (!isWithinBound(answer)) throw new Error('Response exceeds 1 MiB');
  return answer;
}
