import { afterEach, expect, test, vi } from 'vitest';
import { touch } from '#engine/db/reads/revisions.ts';
import { openTestRecord, putAccount, putItem } from '#engine/db/testing.ts';
import { Views } from './views.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

test('a long read lets others in between two accounts, and knows what they changed', async () => {
  const record = openTestRecord();
  for (const account of ['anna', 'ben']) putItem(record, putAccount(record, account), account);
  // Each look at the clock ends the turn.
  let ms = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => {
    ms += 1000;
    return ms;
  });
  const answer = new Views(record, record.now).pageInventoryGroups({ accountIds: ['anna', 'ben'] });
  putItem(record, 'anna', 'bought meanwhile');
  touch(record, 'anna', 'item');
  expect(await answer).toMatchObject({ kind: 'page', total: { quantity: 3, groups: 2 } });
});

test('a read that cannot be answered says so', async () => {
  const views = new Views(openTestRecord());
  await expect(views.pageInventory({ accountIds: ['carl'] })).rejects.toThrow('Unknown account');
});
