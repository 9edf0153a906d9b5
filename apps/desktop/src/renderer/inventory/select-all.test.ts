import { afterEach, expect, test, vi } from 'vitest';
import type { AnswerTo } from '#shared/answers/table.ts';
import { pageOf } from '../testing/holdings.ts';
import { StandIn } from '../testing/stand-in.ts';
import type { GroupRow } from './group-order.ts';
import { selectMatching } from './select-all.ts';
import { holding } from './testing.ts';

afterEach(() => vi.unstubAllGlobals());

const stale = { kind: 'stale-page' as const, reason: 'moved' };

/** These kinds, each held by an account of its own. */
function groupsOf(...kinds: string[]) {
  const rows = kinds.map((matchKey, at) => ({ accountId: String(at), matchKey }) as GroupRow);
  return pageOf(rows, 250);
}

/** An engine that answers with pages of these many rows, or with a stale one. */
function engineWith(
  pages: (number | typeof stale)[],
  total?: number,
  groups: AnswerTo<'inventory.groups'> = groupsOf('rifle'),
): StandIn {
  let at = 0;
  const shell = new StandIn({
    'inventory.page': () => {
      const size = pages[at] ?? 0;
      at += 1;
      if (typeof size !== 'number') return size;
      const hasNext = at < pages.length;
      const rows = Array.from({ length: size }, (_, row) => holding({ rowKey: `${at}-${row}` }));
      const count = total ?? pages.reduce<number>((sum, page) => sum + Number(page), 0);
      return {
        kind: 'page',
        requestId: '',
        revision: '',
        rows,
        hasNext,
        nextCursor: hasNext ? String(at) : null,
        total: { rows: count, handles: count, quantity: count, groups: size + 1 },
      };
    },
    'inventory.groups': () => groups,
    'selection.matching': () => ({
      token: 'token',
      revision: 1,
      state: 'COMPLETE',
      counts: { handles: 1, quantity: 1 },
    }),
  });
  vi.stubGlobal('window', { trading: shell });
  return shell;
}

test.each([
  ['a thousand on four pages', [250, 250, 250, 250], 'rows', 4],
  ['one more than a thousand', [250, 250, 250, 250, 1], 'frozen', 1],
  ['a thousand and one on one page', [1001], 'frozen', 1],
])('of %s, %j are held as %s after %s reads', async (_what, pages, kind, reads) => {
  const shell = engineWith(pages);
  expect((await selectMatching(['anna'], {})).kind).toBe(kind);
  expect(shell.sent('inventory.page')).toHaveLength(reads);
});

test('a walk that outgrows the total it was told is frozen too', async () => {
  engineWith([500, 500, 1], 900);
  expect((await selectMatching(['anna'], {})).kind).toBe('frozen');
});

test.each([
  ['one kind on two accounts', groupsOf('case', 'case'), false],
  ['a rifle among cases', groupsOf('case', 'rifle'), true],
  ['more kinds than are told', { kind: 'needs-filter', groups: 6000, cap: 5000 } as const, true],
])('a frozen selection of %s knows whether its items differ', async (_what, groups, isMixed) => {
  engineWith([1001], undefined, groups);
  const selected = await selectMatching(['anna'], { matchKeys: ['case'] });
  expect(selected).toMatchObject({ kind: 'frozen', manifest: { isMixed } });
});

test('an inventory that moves begins the walk anew, once', async () => {
  engineWith([250, stale, 3]);
  const selected = await selectMatching(['anna'], {});
  expect(selected.kind === 'rows' && selected.rows).toHaveLength(3);
  engineWith([stale, 250, stale]);
  await expect(selectMatching(['anna'], {})).rejects.toThrow('Inventory changed while selecting');
});
