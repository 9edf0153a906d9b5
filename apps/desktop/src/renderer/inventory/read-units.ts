import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { invoke } from '../lib/engine.ts';

const LARGEST_PAGE = 250;
const TRIES = 3;

/** Every storage unit of the accounts; nothing when they kept changing under the reads. */
export async function readStorageUnits(
  accountIds: readonly string[],
): Promise<StorageUnitRow[] | null> {
  for (let tries = 0; tries < TRIES; tries += 1) {
    const units = await readPages(accountIds);
    if (units !== null) return units;
  }
  return null;
}

async function readPages(accountIds: readonly string[]): Promise<StorageUnitRow[] | null> {
  const units: StorageUnitRow[] = [];
  let cursor: string | null = null;
  do {
    const page: Awaited<ReturnType<typeof readPage>> = await readPage(accountIds, cursor);
    if (page.kind !== 'page') return null;
    units.push(...page.rows);
    cursor = page.hasNext ? page.nextCursor : null;
  } while (cursor);
  return units;
}

const readPage = (accountIds: readonly string[], cursor: string | null) =>
  invoke({
    type: 'storage.page',
    accountIds: [...accountIds],
    pageSize: LARGEST_PAGE,
    ...(cursor && { cursor }),
  });
