/*
 * Checks the SQL that rewrites slab keys against the functions that compute such keys for live
 * items. Two items start with identical kit and keys, and only the one whose attributes hold 321
 * may change.
 */
import { expect, test } from 'vitest';
import { groupKeyOf, stableKeyOf } from '#engine/db/holdings/keys.ts';
import { openTestRecord, putAccount, putItem, rowsOf } from '#engine/db/testing.ts';
import { kitOf } from '#shared/items/keys.ts';
import { tellSlabsApart } from './slabs.ts';

test('slabs get the keys by which the game tells them apart, and other charms keep theirs', () => {
  const record = openTestRecord();
  putAccount(record);
  // The same slab as the key functions see it, so the expected values come from the code and are
  // not spelled out here.
  const slab = {
    id: '1',
    defIndex: 1355,
    quality: 4,
    attributes: [299, 321].map((defIndex) => ({ defIndex, value: 37 })),
  };
  const old = { def_index: 1355, quality: 4, kit: '299=37' };
  const keys = {
    stable_key: 'fungible:1355:4:299=37:-:-',
    group_key: 'fungible:1355:4:299=37:-:-',
  };
  putItem(record, 'anna', 'slab', {
    ...old,
    ...keys,
    attributes_json: '{"299":37,"321":37,"v":1}',
  });
  putItem(record, 'anna', 'charm', { ...old, ...keys, attributes_json: '{"299":37,"v":1}' });
  // The second run must change nothing; a repeated suffix would break the comparison below.
  tellSlabsApart(record.raw);
  tellSlabsApart(record.raw);
  // Descending order puts 'slab' before 'charm'.
  expect(
    rowsOf(record, 'SELECT local_id, kit, stable_key, group_key FROM item ORDER BY local_id DESC'),
  ).toEqual([
    {
      local_id: 'slab',
      kit: kitOf(slab),
      stable_key: stableKeyOf(slab),
      group_key: groupKeyOf(slab),
    },
    { local_id: 'charm', kit: '299=37', ...keys },
  ]);
});
