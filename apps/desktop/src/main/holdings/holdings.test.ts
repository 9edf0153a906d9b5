/*
 * Tests how holdings are read from the engine, counted, put in order and paged, all against a
 * small fake engine. The fake serves two groups to a page and can be told to fail, to wait or to
 * report that the holdings moved. Many tests judge by its `asked` counter whether an answer came
 * from memory or from a new read. As a read of the three usual groups takes two pages, it adds two
 * to that counter. Each test gets a new fake, new counts and a clock that starts at zero.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { itemsNamed } from '#catalogue/testing.ts';
import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { Page } from '#shared/answers/page.ts';
import { withAccessories } from './accessories.ts';
import { HoldingsCounts } from './counts.ts';
import { groupPager, nameGroup } from './group-list.ts';
import { type AskGroups, readGroups } from './groups.ts';
import { nameOrder } from './name-order.ts';

const group = (matchKey: string, quantity = 1, minWear: number | null = null) => ({
  matchKey,
  quantity,
  minWear,
});

/** An engine that answers its groups two to a page. */
class PagedHoldings {
  /**
   * Kind `a` stands on both pages, so its count of 1 + 3 = 4 comes out right only if all pages are
   * read and added up.
   */
  groups = [group('a', 1), group('b', 2), group('a', 3)];
  asked = 0;
  /** How many later pages are still to find that the holdings moved. */
  moves = 0;
  failure: Error | null = null;
  /**
   * A test that puts an unsettled promise here holds back all answers until it resolves it.
   */
  answer: Promise<void> = Promise.resolve();

  ask: AskGroups = async ({ cursor }) => {
    // Counted before the wait, so requests that are still open are included.
    this.asked += 1;
    await this.answer;
    if (this.failure) throw this.failure;
    if (this.groups.length > 5000) return { kind: 'needs-filter', groups: 5001, cap: 5000 };
    // Only a request with a cursor uses up a move. The first page of a walk thus succeeds and the
    // walk breaks off at the second.
    if (cursor && this.moves > 0) {
      this.moves -= 1;
      return { kind: 'stale-page', reason: 'moved' };
    }
    // The cursor is the index of the next group as text. Three groups give '2' after the first
    // page and null after the second.
    const start = Number(cursor ?? 0);
    const next = start + 2 < this.groups.length ? String(start + 2) : null;
    const page = { kind: 'page', rows: this.groups.slice(start, start + 2), nextCursor: next };
    return page as Page<InventoryGroupRow>;
  };
}

let holdings: PagedHoldings;
let counts: HoldingsCounts;
let nowMs: number;
beforeEach(() => {
  holdings = new PagedHoldings();
  nowMs = 0;
  // The clock is read through a closure, so a test moves time on by assigning nowMs.
  counts = new HoldingsCounts(holdings.ask, () => nowMs);
});
// Left in place, fake timers would stop the timeouts of later tests from running out.
afterEach(() => vi.useRealTimers());

describe('counts of what accounts hold', () => {
  test('are read once, and again after a change of one of the accounts', async () => {
    const both = await counts.get(['ada', 'bob']);
    expect(both).toEqual({
      counts: new Map([
        ['a', 4],
        ['b', 2],
      ]),
      pending: false,
    });
    // The order of the accounts and a repeated one make no difference, as the key of a set is
    // built from sorted, distinct ids.
    expect(await counts.get(['bob', 'ada', 'bob'])).toEqual(both);
    expect(holdings.asked).toBe(2);

    // No kept set contains eve, so nothing becomes outdated. Forgetting bob marks the set of both
    // accounts, though ada's holdings are the same.
    counts.forget('eve');
    await counts.get(['ada', 'bob']);
    expect(holdings.asked).toBe(2);
    counts.forget('bob');
    holdings.groups = [group('c')];
    expect((await counts.get(['ada', 'bob'])).counts).toEqual(new Map([['c', 1]]));
  });

  test('do not keep a person waiting', async () => {
    vi.useFakeTimers();
    let arrive = () => {};
    holdings.answer = new Promise((resolve) => {
      arrive = resolve;
    });
    const early = counts.get(['ada']);
    // These 250 ms are the longest that `get` waits. The read goes on after that, which is what
    // `pending` reports.
    await vi.advanceTimersByTimeAsync(250);
    expect(await early).toEqual({ counts: null, pending: true });
    arrive();
    // Joins the read that is still running instead of starting another, so the engine has been
    // asked for two pages in all.
    expect(await counts.get(['ada'])).toMatchObject({ pending: false });
    expect(holdings.asked).toBe(2);
  });

  test('that change while they are read are shown, and read again next time', async () => {
    let arrive = () => {};
    holdings.answer = new Promise((resolve) => {
      arrive = resolve;
    });
    const read = counts.get(['ada']);
    // By now `get` has started the read and noted the generation. Forgetting raises it, so the
    // counts that arrive are kept and shown but not marked as current, and the next `get` reads
    // again: two reads of two pages make four.
    counts.forget('ada');
    arrive();
    expect((await read).counts?.size).toBe(2);
    await counts.get(['ada']);
    expect(holdings.asked).toBe(4);
  });

  test('of an earlier engine are not shown while those of the next cannot be read', async () => {
    await counts.get(['ada']);
    counts.forgetAll();
    // With the old sets gone there are no earlier counts to fall back on. Without forgetAll, a
    // failed read would leave the old ones in place.
    holdings.failure = new Error('engine away');
    expect(await counts.get(['ada'])).toEqual({ counts: null, pending: false });
  });

  test('that cannot be read are asked for again after half a minute', async () => {
    holdings.failure = new Error('engine away');
    expect(await counts.get(['ada'])).toEqual({ counts: null, pending: false });
    // The failure at 0 set the next try to 30,000, so one millisecond earlier the engine is left
    // alone.
    nowMs = 29_999;
    await counts.get(['ada']);
    expect(holdings.asked).toBe(1);
    nowMs = 30_000;
    holdings.failure = null;
    expect((await counts.get(['ada'])).counts?.size).toBe(2);
  });

  test('of more kinds than the engine groups are none, and are not asked for again', async () => {
    holdings.groups = Array.from({ length: 5001 }, (_, index) => group(String(index)));
    expect(await counts.get(['ada'])).toEqual({ counts: null, pending: false });
    await counts.get(['ada']);
    // A refusal for too many kinds is a valid answer: the set becomes current with null counts,
    // and only a change makes it worth asking again.
    expect(holdings.asked).toBe(1);
  });

  test('are kept for the four sets of accounts that were asked for last', async () => {
    // The second request for `a` moves it behind `d`, which leaves `b` as the oldest when `e`
    // comes as the fifth set.
    for (const account of ['a', 'b', 'c', 'd', 'a', 'e']) await counts.get([account]);
    holdings.asked = 0;
    for (const account of ['a', 'c', 'd', 'e']) await counts.get([account]);
    expect(holdings.asked).toBe(0);
    // Asked for last, since reading `b` again pushes out another set.
    await counts.get(['b']);
    expect(holdings.asked).toBe(2);
  });

  test('are read once for a fifth set too, while four others are still being read', async () => {
    // A set that is being read is not dropped, so five are kept for a while. The second `e` finds
    // the first one's read under way; dropping that set would have led to a sixth request.
    const read = ['a', 'b', 'c', 'd', 'e', 'e'].map((account) => counts.get([account]));
    expect(holdings.asked).toBe(5);
    await Promise.all(read);
  });
});

describe('the order of names', () => {
  const items = itemsNamed('AK-47 | Redline', 'AWP | Dragon Lore', 'Sticker | Crown (Foil)');
  const order = () => nameOrder(items, holdings.ask, null, ['ada'], undefined);

  test('has each kind once, numbers by their size, whatever the case', async () => {
    holdings.groups = [
      group('1209::4:113=37'),
      group('9:344:4:', 1, 0.01),
      group('7:282:4:', 1, 0.2),
      { ...group('20:1:4:'), defIndex: 20 } as never,
      { ...group('3:1:4:'), defIndex: 3 } as never,
      group('7:282:4:', 1, 0.9),
    ];
    // Two walks break off at their second page and the third gets through, which is the last that
    // is allowed.
    holdings.moves = 2;
    // The two groups of 7:282:4: become one entry, and 3:1:4: stands before 20:1:4:, where a
    // comparison as text would put 20 first.
    expect(await order()).toEqual(['7:282:4:', '9:344:4:', '3:1:4:', '20:1:4:', '1209::4:113=37']);
  });

  test('needs no read where it is known what the accounts hold', async () => {
    holdings.groups = [group('1209::4:113=37'), group('9:344:4:'), group('7:282:4:')];
    const orderOf = (matchKeys?: string[]) =>
      nameOrder(items, holdings.ask, counts.known(['ada']), ['ada'], matchKeys && { matchKeys });
    expect(counts.known(['ada'])).toBeNull();
    await counts.get(['ada']);
    holdings.asked = 0;
    expect(await orderOf()).toEqual(['7:282:4:', '9:344:4:', '1209::4:113=37']);
    // The key 60:1:4: is asked for but not held, so it is left out.
    expect(await orderOf(['9:344:4:', '60:1:4:', '7:282:4:'])).toEqual(['7:282:4:', '9:344:4:']);
    expect(holdings.asked).toBe(0);

    // Known counts would hide the new kind. Once they are forgotten, `known` gives null and the
    // order has to come from a read.
    counts.forget('ada');
    holdings.groups.push(group('20:1:4:'));
    expect(await orderOf()).toContain('20:1:4:');
  });

  test('is not given while the holdings move, nor for too many kinds', async () => {
    // Each of the three walks meets one move, so none is left to succeed.
    holdings.moves = 3;
    await expect(order()).rejects.toThrow('The inventory kept changing while it was being put');
    holdings.groups = Array.from({ length: 5001 }, (_, index) => group(String(index)));
    // The dots stand for whatever separator the locale puts into the thousands.
    await expect(order()).rejects.toThrow(/^5.001 item types in this view, above the 5.000 that/);
  });
});

test('of a search that names most kinds, the engine is told only where too many are held', async () => {
  // One key more than the 5000 up to which the keys are passed on to the engine.
  const matchKeys = Array.from({ length: 5001 }, (_, index) => `${index}:1:4:`);
  const filter = { location: 'MAIN' as const, matchKeys };
  const filters: unknown[] = [];
  const read = () =>
    readGroups(
      (command) => {
        filters.push(command.filter);
        return holdings.ask(command);
      },
      ['ada'],
      filter,
    );
  const held = (matchKey: string) => ({ ...group(matchKey, 3), handles: 2 });
  holdings.groups = [held('7:1:4:'), held('7:1:9:'), held('8:1:4:')];
  // The total is worked out anew from the two rows that are left: 2 × 2 handles and 2 × 3 items.
  // The third held group is not among the named keys.
  expect(await read()).toMatchObject({
    rows: [{ matchKey: '7:1:4:' }, { matchKey: '8:1:4:' }],
    total: { handles: 4, quantity: 6, groups: 2, rows: 2 },
  });
  // Two requests, as three groups fill two pages, and neither carries the keys. The splice also
  // empties the list for the second half.
  expect(filters.splice(0)).toEqual([{ location: 'MAIN' }, { location: 'MAIN' }]);

  holdings.groups = Array.from({ length: 5001 }, (_, index) => group(String(index)));
  await read();
  // Without the keys, the engine finds too many kinds and refuses, so it is asked once more with
  // the whole filter.
  expect(filters).toEqual([{ location: 'MAIN' }, filter]);
});

describe('the list of groups', () => {
  const items = itemsNamed('AK-47 | Redline', 'Chroma Case', 'Chroma 2 Case', 'Chroma 3 Case');
  // Looks up the key by the name without wear; a name that the catalogue lacks gives an empty key.
  const keyOf = (name: string) =>
    items.catalogue.allEntries().find((entry) => entry.marketHashNameBase === name)?.key ?? '';
  const held = (name: string, more: object = {}) =>
    ({ ...group(keyOf(name)), accountId: 'anna', maxWear: null, ...more }) as InventoryGroupRow;
  const told = (rows: readonly InventoryGroupRow[]) =>
    rows.map((row) => `${nameGroup(items, row).name} ${row.accountId}`);

  // The ends 0.2 and 0.3 lie in the same wear band, so the name keeps it. From 0.1 to 0.2 the band
  // changes, so the name does without.
  test.each([
    ['one wear', { minWear: 0.2, maxWear: 0.3 }, 'AK-47 | Redline (Field-Tested)'],
    ['several', { minWear: 0.1, maxWear: 0.2 }, 'AK-47 | Redline'],
  ])('names one of %s after what its copies share', (_what, wears, name) => {
    expect(nameGroup(items, held('AK-47 | Redline', wears)).name).toBe(name);
  });

  // The direction turns only what is sorted by. Anna stands before ben under both directions of
  // name, and groups of equal count stay in ascending order of name even when counts descend.
  test.each([
    ['name', 'asc', 'Chroma 2 Case anna, Chroma 2 Case ben, Chroma 3 Case anna, Chroma Case anna'],
    ['name', 'desc', 'Chroma Case anna, Chroma 3 Case anna, Chroma 2 Case anna, Chroma 2 Case ben'],
    [
      'count',
      'desc',
      'Chroma 2 Case ben, Chroma 2 Case anna, Chroma 3 Case anna, Chroma Case anna',
    ],
  ] as const)(
    'stands in the order of %s, %s, from page to page',
    async (sort, direction, order) => {
      holdings.groups = [
        held('Chroma Case'),
        held('Chroma 3 Case'),
        held('Chroma 2 Case', { accountId: 'ben', quantity: 5 }),
        held('Chroma 2 Case'),
      ];
      const read = groupPager(items, holdings.ask);
      const command = {
        type: 'inventory.groups' as const,
        accountIds: ['anna', 'ben'],
        sort,
        direction,
      };
      const first = (await read({ ...command, pageSize: 1 })) as Page<InventoryGroupRow>;
      // Without a page size the usual 100 applies, so this page takes in the three groups that are
      // left.
      const rest = (await read({ ...command, cursor: String(first.nextCursor) })) as typeof first;
      expect(told([...first.rows, ...rest.rows]).join(', ')).toBe(order);
      expect([first.hasNext, rest.hasNext, rest.nextCursor]).toEqual([true, false, null]);

      // Cut from another view, the next page would leave some out.
      await read({ ...command, accountIds: ['ben'] });
      // The pager remembers only the last list it put in order. Reading ben's view replaced it, so
      // the old cursor names a list that is gone.
      const late = await read({ ...command, cursor: String(first.nextCursor) });
      expect(late).toMatchObject({ kind: 'stale-page' });
    },
  );

  test('goes on only behind the read that its page came from, whichever was answered last', async () => {
    const answers: (() => void)[] = [];
    const read = groupPager(items, async (command) => {
      const answer = await holdings.ask(command);
      // Keeps each answer back until the test calls its resolver, so that the two reads can finish
      // in reverse order.
      await new Promise<void>((resolve) => answers.push(resolve));
      return answer;
    });
    const command = { type: 'inventory.groups' as const, accountIds: ['anna'], pageSize: 1 };
    holdings.groups = [held('Chroma Case'), held('Chroma 2 Case')];
    const earlier = read(command);
    holdings.groups = [held('Chroma 3 Case'), held('Chroma 2 Case')];
    const shown = read(command);
    // Both reads have to be waiting before either is let go, or there would be no resolver to call
    // yet.
    await expect.poll(() => answers.length).toBe(2);
    answers[1]?.();
    const { nextCursor } = (await shown) as Page<InventoryGroupRow>;
    answers[0]?.();
    // The earlier read finishes last and replaces the list that the shown page came from. Its id
    // differs, so the cursor is turned down instead of cutting a page from the wrong list.
    await earlier;
    const next = await read({ ...command, cursor: String(nextCursor) });
    expect(next).toMatchObject({ kind: 'stale-page' });
  });
});

test('a page keeps the accessories it could read when a later batch fails', async () => {
  const rows = Array.from({ length: 600 }, (_, index) => ({
    accountId: 'ada',
    localId: `${index}`,
  }));
  const asked: number[] = [];
  const described = await withAccessories(
    [...rows, { accountId: 'bob', localId: '1' }, { accountId: 'bob', localId: null }],
    async (accountId, localIds) => {
      // `push` returns the new length, so ada's second batch fails. Bob's requests do not reach
      // the push and are not counted.
      if (accountId === 'ada' && asked.push(localIds.length) === 2) throw new Error('engine away');
      return localIds.map((localId) => ({ localId, accessories: [], appliedValue: null }));
    },
  );
  // Ada's 600 items would make batches of 250, 250 and 100; the failure ends her loop before the
  // third.
  expect(asked).toEqual([250, 250]);
  // An empty list passes this filter, so only rows without any answer drop out. Ada's first 250
  // and bob's one item make 251, while his row without a localId is not asked about.
  const known = described.filter(({ accessories }) => accessories);
  expect(known).toHaveLength(251);
  expect(known.at(-1)).toEqual({
    accountId: 'bob',
    localId: '1',
    accessories: [],
    appliedValue: null,
  });
});
