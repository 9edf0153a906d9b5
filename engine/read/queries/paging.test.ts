import { beforeEach, describe, expect, test } from 'vitest';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import {
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  type TestRecord,
} from '#engine/db/testing.ts';
import type { Page } from '#shared/answers/page.ts';
import { decodePageCursor } from './cursor.ts';
import type { PageRequest } from './page.ts';
import { keysetPage, type PagedRead } from './paging.ts';
import { boundResponse } from './scope.ts';

interface Unit {
  localId: string;
  wear: number | null;
}

let record: TestRecord;
beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
  putAccount(record, 'ben');
});

const read: PagedRead<Unit> = {
  domain: 'units',
  query: { sql: sql`SELECT local_id AS localId, paint_wear AS wear FROM item`, params: [] },
  sortKeys: ['wear', 'localId'],
};

const page = (request: Partial<PageRequest>) =>
  keysetPage(record, { accountIds: ['anna'], ...request }, read);

function stock(...wears: (number | null)[]): void {
  wears.forEach((paint_wear, index) => {
    putItem(record, 'anna', `unit-${index}`, { paint_wear, asset_id: null });
  });
}

/** Every page of a request, one after the other. */
function walk(request: Partial<PageRequest>): (number | null)[][] {
  const pages: (number | null)[][] = [];
  let cursor: string | null = null;
  do {
    const answer = page({ ...request, cursor }) as Page<Unit>;
    pages.push(answer.rows.map(({ wear }) => wear));
    cursor = answer.nextCursor;
    expect(answer.hasNext).toBe(cursor !== null);
  } while (cursor !== null);
  return pages;
}

test('pages follow one another in order, rows without a value first when ascending', () => {
  stock(0.5, null, 0.1, 0.5, null, 0);
  expect(walk({ pageSize: 2 })).toEqual([
    [null, null],
    [0, 0.1],
    [0.5, 0.5],
  ]);
  expect(walk({ pageSize: 4, direction: 'desc' })).toEqual([
    [0.5, 0.5, 0.1, 0],
    [null, null],
  ]);
  expect(page({ pageSize: 6 })).toMatchObject({ hasNext: false, total: { rows: 6, quantity: 6 } });
});

test('a result larger than what is kept of it is paged without a gap', () => {
  const observation = putObservation(record, 'anna', 'gc-inventory');
  record.transaction(() => {
    for (let index = 0; index < 4500; index += 1) {
      putItem(record, 'anna', `unit-${index}`, {
        paint_wear: (index * 7919) % 4500,
        last_seen_obs: observation,
      });
    }
  });
  expect(walk({ pageSize: 250 }).flat()).toEqual(Array.from({ length: 4500 }, (_, wear) => wear));
});

describe('a cursor', () => {
  const cursorOf = (request: Partial<PageRequest> = {}) =>
    (page({ pageSize: 1, ...request }) as Page<Unit>).nextCursor;
  const both = { accountIds: ['anna', 'ben'] };
  beforeEach(() => stock(0.1, 0.2, 0.3));

  test('serves the same accounts in any order', () => {
    const cursor = cursorOf(both);
    expect(page({ accountIds: ['ben', 'anna'], cursor })).toMatchObject({ kind: 'page' });
  });

  test.each([
    ['another filter', { filter: { minWear: 0 } }],
    ['another sort', { sort: 'float' }],
    ['another direction', { direction: 'desc' as const }],
    ['other accounts', both],
  ])('does not serve %s', (_change, request) => {
    expect(page({ ...request, cursor: cursorOf() })).toEqual({
      kind: 'stale-page',
      reason: 'cursor does not match surface, scope, filter, sort or revision',
    });
  });

  test('goes on behind its row, whatever moved meanwhile', () => {
    const cursor = cursorOf({ pageSize: 2 });
    putItem(record, 'anna', 'before', { paint_wear: 0.15 });
    putItem(record, 'anna', 'behind', { paint_wear: 0.25 });
    record.raw.exec('DELETE FROM item WHERE paint_wear = 0.2');
    touch(record, 'anna', 'item');
    const next = page({ cursor, pageSize: 2 }) as Page<Unit>;
    expect(next.rows.map(({ wear }) => wear)).toEqual([0.25, 0.3]);
    expect(next).toMatchObject({ hasNext: false, total: { rows: 4 } });
  });

  test('that is no cursor is refused', () => {
    const seal = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');
    const cursor = decodePageCursor(cursorOf()!);
    expect(page({ cursor: seal({ ...cursor, after: [1] }) }).kind).toBe('stale-page');
    expect(() => page({ cursor: 'x'.repeat(4097) })).toThrow('cursor is too large');
    expect(() => page({ cursor: 'x' })).toThrow('cursor is malformed');
    expect(() => page({ cursor: seal({ ...cursor, after: Array(11).fill(0) }) })).toThrow(
      'cursor is malformed',
    );
  });
});

test.each([
  [{ accountIds: [] }, 'accountIds must name 1–32 distinct accounts'],
  [{ accountIds: ['anna', 'anna'] }, 'accountIds must name 1–32 distinct accounts'],
  [{ accountIds: ['carl'] }, 'Unknown account in scope'],
  [{ pageSize: 251 }, 'pageSize must be between 1 and 250'],
  [{ pageSize: 1.5 }, 'pageSize must be between 1 and 250'],
])('%j is refused', (request, refusal) => {
  expect(() => page(request)).toThrow(refusal);
});

test('an answer of one mebibyte passes, a byte more does not', () => {
  const text = 'x'.repeat(1024 * 1024 - 2);
  expect(boundResponse(text)).toBe(text);
  expect(() => boundResponse(`${text}x`)).toThrow('Response exceeds 1 MiB');
});
