import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { touch } from '#engine/db/reads/revisions.ts';
import { openTestRecord, putAccount, putItem } from '#engine/db/testing.ts';
import { Views } from './views.ts';

/** Makes each look at the clock end the turn, and counts them. */
function shortTurns() {
  let looks = 0;
  return vi.spyOn(performance, 'now').mockImplementation(() => {
    looks += 1;
    return looks * 1000;
  });
}

function holding(...accounts: string[]) {
  const record = openTestRecord();
  // Or what is read back behind a search would take turns of the next test.
  onTestFinished(() => record.close());
  for (const account of accounts) putItem(record, putAccount(record, account), account);
  return record;
}

afterEach(() => {
  vi.restoreAllMocks();
});

test('a long read lets others in between two accounts, and knows what they changed', async () => {
  const record = holding('anna', 'ben');
  shortTurns();
  const answer = new Views(record, record.now).pageInventoryGroups({ accountIds: ['anna', 'ben'] });
  putItem(record, 'anna', 'bought meanwhile');
  touch(record, 'anna', 'item');
  expect(await answer).toMatchObject({ kind: 'page', total: { quantity: 3, groups: 2 } });
});

test('long reads at the same time do not undo the work of one another', async () => {
  const accountIds = ['anna', 'ben', 'carl'];
  const record = holding(...accountIds);
  const views = new Views(record, record.now);
  const clock = shortTurns();
  const summaries = [1, 2, 3].map(() => {
    record.clock.forward(1);
    return views.pageInventoryGroups({ accountIds, filter: { tradableOnly: true } });
  });
  expect(await Promise.all(summaries)).toMatchObject([1, 2, 3].map(() => ({ kind: 'page' })));
  expect(clock.mock.calls.length).toBeLessThan(100);
});

test('a long read comes to its end beside work that writes between any two turns', async () => {
  const record = holding('anna', 'ben');
  shortTurns();
  let writes = 0;
  let answered = false;
  const write = () => {
    if (answered) return;
    writes += 1;
    touch(record, 'anna', 'work');
    setImmediate(write);
  };
  setImmediate(write);
  const summary = await new Views(record, record.now).summariseTrades({
    accountIds: ['anna', 'ben'],
  });
  answered = true;
  expect(summary).toEqual({ counts: [] });
  expect(writes).toBeLessThan(10);
});

test('a read that cannot be answered says so', async () => {
  const views = new Views(openTestRecord());
  await expect(views.pageInventory({ accountIds: ['carl'] })).rejects.toThrow('Unknown account');
});
