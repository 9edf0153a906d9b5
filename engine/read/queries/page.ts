import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import type { Page, PageTotals, StalePage } from '#shared/answers/page.ts';
import { type CursorValue, decodePageCursor, encodePageCursor } from './cursor.ts';
import {
  boundResponse,
  distinctScopeAccounts,
  pageSizeOf,
  revisionOf,
  sha256Json,
} from './scope.ts';

export interface PageRequest {
  accountIds: readonly string[];
  pageSize?: number | undefined;
  cursor?: string | null | undefined;
  filter?: object | undefined;
  sort?: string | undefined;
  direction?: 'asc' | 'desc' | undefined;
}

/** A page that can be answered: which question it belongs to, at which state, and behind which row. */
interface OpenPage {
  accounts: string[];
  size: number;
  binding: string;
  revision: string;
  after: CursorValue[] | undefined;
}

export const staleSortedPage: StalePage = {
  kind: 'stale-page',
  reason: 'cursor does not match surface, scope, filter, sort or revision',
};

/**
 * Begins a page of the read with that name, whose cursors hold so many values. Answers null when the
 * cursor belongs to another question. `largest` is for rows that are waited for all together.
 */
export function openPage(
  record: RecordConnection,
  domain: string,
  request: PageRequest,
  values: number,
  largest?: number,
): OpenPage | null {
  const accounts = distinctScopeAccounts(record, request.accountIds);
  const size = pageSizeOf(request.pageSize, largest);
  const binding = sha256Json({
    domain,
    accounts,
    filter: request.filter ?? {},
    sort: request.sort ?? '',
    ...(request.direction === 'desc' ? { direction: 'desc' } : {}),
  });
  const revision = revisionOf(record, accounts);
  const page = { accounts, size, binding, revision };
  if (request.cursor === undefined || request.cursor === null) return { ...page, after: undefined };
  const cursor = decodePageCursor(request.cursor);
  const fits = cursor.binding === binding && cursor.after.length === values;
  return fits ? { ...page, after: cursor.after } : null;
}

/** The answer to it. `next` is the place of the last row when others follow. */
export function answerPage<Row>(
  { binding, revision }: OpenPage,
  rows: Row[],
  next: CursorValue[] | null,
  total: PageTotals,
): Page<Row> {
  return boundResponse({
    kind: 'page',
    requestId: randomUUID(),
    revision,
    rows,
    nextCursor: next && encodePageCursor({ binding, after: next }),
    hasNext: next !== null,
    total,
  });
}
