import { expect, test } from 'vitest';
import { type PageAnswer, type PageMode, PageReader } from './reader.ts';
import { cellAfterKey } from './walk.tsx';
import { drawnLines, drawnRows, nearEnd, tileColumns } from './window.ts';

/** A read of one row a page whose answers the test gives when it likes. */
function reading(mode: PageMode) {
  const asked: { cursor?: string; answer: (answer: PageAnswer<string>) => Promise<void> }[] = [];
  const landed: string[][] = [];
  const reader = new PageReader<string>(mode, ({ rows }) => landed.push([...rows]));
  const load = (cursor?: string) =>
    new Promise<PageAnswer<string>>((resolve) => {
      asked.push({
        cursor,
        answer: async (answer) => {
          resolve(answer);
          await new Promise((settled) => setTimeout(settled));
        },
      });
    });
  return { reader, load, asked, landed };
}

const page = (row: string, nextCursor?: string) => ({
  kind: 'page' as const,
  rows: [row],
  nextCursor,
  total: { quantity: 9 },
});

test('pages gather, and one question for more is asked at a time', async () => {
  const { reader, load, asked } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  reader.next();
  reader.next();
  expect(asked.map(({ cursor }) => cursor)).toEqual([undefined, 'to b']);
  await asked[1]!.answer(page('b'));
  expect(reader.store.read().rows).toEqual(['a', 'b']);
  reader.next();
  expect(asked).toHaveLength(2);
});

test('a stale page has the list read anew, once, up to the page that was wanted', async () => {
  const { reader, load, asked, landed } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  const { fromTop } = reader.store.read();
  reader.next();
  await asked[1]!.answer({ kind: 'stale-page' });
  expect(asked[2]!.cursor).toBeUndefined();
  await asked[2]!.answer(page('new', 'to a'));
  await asked[3]!.answer(page('a', 'to b'));
  expect(landed).toEqual([['a'], ['new', 'a']]);
  expect(reader.store.read()).toMatchObject({ fromTop, loading: false });
});

test('a second stale answer leaves what is shown, without a message', async () => {
  const { reader, load, asked } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  reader.next();
  await asked[1]!.answer({ kind: 'stale-page' });
  await asked[2]!.answer({ kind: 'stale-page' });
  expect(reader.store.read()).toMatchObject({ rows: ['a'], loading: false, error: '' });
});

test('the late answer of an old loader changes nothing', async () => {
  const old = reading('endless');
  const next = reading('endless');
  old.reader.open(old.load);
  old.reader.close();
  old.reader.open(next.load);
  await next.asked[0]!.answer(page('new'));
  await old.asked[0]!.answer(page('old'));
  expect(old.reader.store.read()).toMatchObject({ rows: ['new'], loading: false });
});

test('a failure keeps the rows and its sentence until a page comes', async () => {
  const { reader, load, asked } = reading('endless');
  let broken = false;
  reader.open(async (cursor) => {
    if (broken) throw new Error('The engine is not running');
    return load(cursor);
  });
  await asked[0]!.answer(page('a', 'to b'));
  broken = true;
  reader.next();
  await new Promise((settled) => setTimeout(settled));
  expect(reader.store.read()).toMatchObject({ rows: ['a'], error: 'The engine is not running' });
  broken = false;
  reader.next();
  expect(reader.store.read().error).toBe('The engine is not running');
  await asked[1]!.answer(page('b'));
  expect(reader.store.read()).toMatchObject({ rows: ['a', 'b'], error: '' });
});

test('the pages of a new read never follow those of the read before it', async () => {
  const old = reading('endless');
  const next = reading('endless');
  const { reader } = old;
  reader.open(old.load);
  await old.asked[0]!.answer(page('old', 'old cursor'));
  reader.close();
  reader.open(next.load);
  await next.asked[0]!.answer({ kind: 'needs-filter' });
  reader.next();
  expect(next.asked[1]!.cursor).toBeUndefined();
  await next.asked[1]!.answer(page('new'));
  expect(reader.store.read().rows).toEqual(['new']);
});

test('a list is renewed in its place, as far as it was read', async () => {
  const { reader, load, asked } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  reader.next();
  await asked[1]!.answer(page('b', 'to c'));
  const { fromTop } = reader.store.read();
  reader.renew();
  await asked[2]!.answer(page('a sold', 'to b'));
  await asked[3]!.answer({ kind: 'stale-page' });
  expect(reader.store.read().rows).toEqual(['a', 'b']);
  await asked[4]!.answer(page('b', 'to c'));
  await asked[5]!.answer(page('c', 'to d'));
  expect(asked).toHaveLength(6);
  expect(reader.store.read()).toMatchObject({ rows: ['b', 'c'], fromTop, loading: false });
});

test('a burst of notices has a long list read twice, and each read is shown', async () => {
  const { reader, load, asked, landed } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  reader.next();
  await asked[1]!.answer(page('b'));
  reader.renew();
  await asked[2]!.answer(page('a sold', 'to b'));
  for (let notice = 0; notice < 5; notice += 1) reader.renew();
  await asked[3]!.answer(page('b'));
  await asked[4]!.answer(page('a sold', 'to b'));
  await asked[5]!.answer(page('b sold'));
  expect(landed.slice(2)).toEqual([
    ['a sold', 'b'],
    ['a sold', 'b sold'],
  ]);
  expect(asked).toHaveLength(6);
});

test('a list that is read anew without end still gets on when a person scrolls', async () => {
  const { reader, load, asked } = reading('endless');
  reader.open(load);
  await asked[0]!.answer(page('a', 'to b'));
  reader.next();
  reader.renew();
  await asked[1]!.answer(page('b', 'to c'));
  reader.renew();
  await asked[2]!.answer(page('a', 'to b'));
  await asked[3]!.answer(page('b', 'to c'));
  expect(reader.store.read()).toMatchObject({ rows: ['a', 'b'], loading: true });
  reader.next();
  await asked[4]!.answer(page('a', 'to b'));
  await asked[5]!.answer(page('b', 'to c'));
  await asked[6]!.answer(page('c'));
  expect(reader.store.read()).toMatchObject({ rows: ['a', 'b', 'c'], loading: false });
});

test('a turning list keeps eight pages, goes back over them and reads forward afresh', async () => {
  const { reader, load, asked } = reading('turning');
  reader.open(load);
  for (let index = 0; index < 10; index += 1) {
    await asked[index]!.answer(page(`page ${index}`, `to ${index + 1}`));
    if (index < 9) reader.next();
  }
  const { shown, dropped, rows } = reader.store.read();
  expect({ shown, dropped, rows }).toEqual({ shown: 7, dropped: 2, rows: ['page 9'] });
  for (let step = 0; step < 9; step += 1) reader.previous();
  expect(reader.store.read()).toMatchObject({ shown: 0, rows: ['page 2'] });
  reader.next();
  expect(asked.at(-1)!.cursor).toBe('to 3');
  await asked.at(-1)!.answer(page('page 3 again'));
  expect(reader.store.read()).toMatchObject({ shown: 1, rows: ['page 3 again'] });
  expect(reader.store.read().pages).toHaveLength(2);
});

test('tiles make as many columns as fit', () => {
  expect([Number.NaN, 0, 100, 274, 275].map((width) => tileColumns(width))).toEqual([
    1, 1, 1, 2, 2,
  ]);
});

test('only lines near the viewport are drawn, and the one that holds the focus', () => {
  const sight = { scrollTop: 1960, height: 560 };
  expect(drawnLines(sight, 196, 0)).toEqual([]);
  expect(drawnLines(sight, 196, 100)).toEqual([0, 8, 9, 10, 11, 12, 13, 14, 15]);
  expect(drawnLines(sight, 196, 12, 10)).toEqual([8, 9, 10, 11]);
});

test('a viewport that cannot be measured is never near its end', () => {
  expect([nearEnd(0, 0, 0), nearEnd(320, 560, 1000), nearEnd(319, 560, 1000)]).toEqual([
    false,
    true,
    false,
  ]);
});

test('the open row is always drawn, and rows are counted past its room', () => {
  const top = { scrollTop: 0, height: 480 };
  expect(drawnRows(top, 3, null)).toEqual([0, 1, 2]);
  const far = { ...top, scrollTop: 64 * 100 };
  expect(drawnRows(far, 1000, { position: 2, room: 640 }, 5).slice(0, 3)).toEqual([2, 5, 82]);
  expect(drawnRows(top, 1000, { position: 500, room: 0 }).slice(-2)).toEqual([27, 500]);
});

test.each([
  ['ArrowRight', 3, 4],
  ['ArrowDown', 3, 7],
  ['ArrowDown', 6, 9],
  ['ArrowDown', 8, null],
  ['ArrowUp', 3, null],
  ['PageDown', 3, 9],
  ['PageUp', 6, 0],
  ['Home', 9, 0],
  ['Home', 2, 0],
  ['End', 9, null],
  ['Enter', 3, null],
])('%s leads from tile %s of ten in four columns to %s', (key, from, to) => {
  expect(cellAfterKey(key, from, { count: 10, columns: 4, lines: 2 })).toBe(to);
});

test('a single line has a first and a last tile, too', () => {
  const line = { count: 4, columns: 5, lines: 1 };
  expect([cellAfterKey('Home', 2, line), cellAfterKey('End', 1, line)]).toEqual([0, 3]);
});
