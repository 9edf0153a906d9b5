import { afterEach, expect, test, vi } from 'vitest';
import { StandIn } from '../testing/stand-in.ts';
import { readStorageUnits } from './read-units.ts';

afterEach(() => vi.unstubAllGlobals());

const LARGEST_PAGE = 250;
const accountIds = ['anna', 'ben', 'cleo'];
// As many as an account has room for, beside what a trader keeps at hand.
const units = accountIds.flatMap((accountId) =>
  Array.from({ length: 122 }, (_, at) => ({
    accountId,
    casketId: `${accountId}-${at}`,
    localId: null,
    label: null,
    reportedCount: 0,
    knownQuantity: 0,
    complete: true,
  })),
);

test('the storage units of three traders with 122 each are all read, also when one moves', async () => {
  let isStale = true;
  const shell = new StandIn({
    'storage.page': ({ cursor }) => {
      const from = Number(cursor ?? 0);
      if (from > 0 && isStale) {
        isStale = false;
        return { kind: 'stale-page', reason: 'moved' };
      }
      const to = from + LARGEST_PAGE;
      const hasNext = to < units.length;
      const total = { rows: units.length, handles: 0, quantity: 0, groups: 0 };
      const rows = units.slice(from, to);
      const nextCursor = hasNext ? String(to) : null;
      return { kind: 'page', requestId: '', revision: '', rows, hasNext, nextCursor, total };
    },
  });
  vi.stubGlobal('window', { trading: shell });
  expect(await readStorageUnits(accountIds)).toEqual(units);
  expect(shell.sent('storage.page')).toHaveLength(4);
});
