import { deflateSync } from 'node:zlib';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  type PageCall,
  type PageMessage,
  POST_TO_SHELL,
  RECEIVE_IN_PAGE,
} from '#shared/page-port.ts';
import { patiently } from '#shared/testing.ts';
import { openPort, type PagePort, type Wire } from './port.ts';

let page: Wire;
let calls: PageCall[];
let port: PagePort;
const tell = (message: PageMessage) => page[RECEIVE_IN_PAGE]?.(JSON.stringify(message));

beforeEach(() => {
  calls = [];
  page = { [POST_TO_SHELL]: (text) => calls.push(JSON.parse(text)) };
  port = openPort(page);
});

test('answers find their callers in any order, and nothing is not null', async () => {
  const answers = [port.invoke('a', { n: null }), port.invoke('a', 2), port.invoke('b', 3)];
  expect(calls[0]?.payload).toEqual({ n: null });
  const [first = 0, second = 0, third = 0] = calls.map(({ id }) => id);
  tell({ kind: 'failure', id: third, message: 'No.' });
  tell({ kind: 'answer', id: second });
  tell({ kind: 'answer', id: first, value: null });
  tell({ kind: 'answer', id: 99, value: 'nobody asked' });
  await expect(answers[2]).rejects.toThrow('No.');
  expect(await answers[0]).toBeNull();
  expect(await answers[1]).toBeUndefined();
});

test('an answer that has not changed is the record that the caller had', async () => {
  const answered = async (last?: unknown, news?: object) => {
    const answer = port.invoke('work', null, last);
    const { id = 0, known } = calls.at(-1) ?? {};
    tell(news ? { kind: 'answer', id, value: news, number: 7 } : { kind: 'unchanged', id });
    return { answer: await answer, known };
  };
  const { answer: first } = await answered(undefined, { rows: [1] });
  expect(await answered(first)).toEqual({ answer: first, known: 7 });
  expect((await answered(first)).answer).toBe(first);
  // One that did not come from the shell has no number.
  expect(await answered({ rows: [1] }, { rows: [2] })).toEqual({ answer: { rows: [2] } });
});

test('the page finds no way to the shell beside the port', () => {
  expect(POST_TO_SHELL in page).toBe(false);
});

test('a number that JSON would lose is refused, not sent as null', async () => {
  await expect(port.invoke('a', { priceCents: Number.NaN })).rejects.toThrow('finite');
  expect(calls).toEqual([]);
});

test('a removed listener hears no more, the others do', async () => {
  const [heard, gone] = [vi.fn(), vi.fn()];
  port.listen('news', heard);
  port.listen('news', gone)();
  tell({ kind: 'notice', channel: 'news', payload: 1 });
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(1), patiently);
  expect(gone).not.toHaveBeenCalled();
});

test('a packed answer arrives whole, and before what was sent after it', async () => {
  const arrived: unknown[] = [];
  port.listen('news', (news) => arrived.push(news));
  void port.invoke('a', null).then((answer) => arrived.push(answer));
  const answer: PageMessage = { kind: 'answer', id: calls[0]?.id ?? 0, value: '★ StatTrak™' };
  page[RECEIVE_IN_PAGE]?.(deflateSync(JSON.stringify(answer)).toString('base64'));
  tell({ kind: 'notice', channel: 'news', payload: 'changed' });
  await vi.waitFor(() => expect(arrived).toEqual(['★ StatTrak™', 'changed']), patiently);
});
