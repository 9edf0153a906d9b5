import { expect, test } from 'vitest';
import { groupKeyOf, stableKeyOf } from '#engine/db/holdings/keys.ts';
import { noon, openTestRecord, putAccount, putItem, rowsOf } from '#engine/db/testing.ts';
import { adoptCommand, insertCommandMember } from '#engine/db/work/commands.ts';
import type { GcItem } from '#shared/venues/gc-items.ts';
import { quoteNameTags } from './name-tags.ts';

test('a knife that is named like a kind of knife gets a key of its own, also on its way', () => {
  const record = openTestRecord();
  putAccount(record);
  const knife = { id: '1', defIndex: 500, quality: 3 };
  const units: [string, GcItem, string, string][] = [
    ['counted', { ...knife, attributes: [{ defIndex: 81, value: 0 }] }, '81=0', '81=0:-:-'],
    ['named', { ...knife, customName: '81=0' }, '', '81=0:-:-'],
    [
      'colons',
      { ...knife, customName: 'a:-:-', tradableAfter: noon },
      '',
      `a:-:-:-:locked:${noon}`,
    ],
    ['plain', knife, '', '-:-:-'],
  ];
  for (const [localId, , kit, end] of units) {
    const key = `fungible:500:3:${end}`;
    const keys = { stable_key: key, group_key: key, unit_kind: 'fungible', kit };
    putItem(record, 'anna', localId, { def_index: 500, quality: 3, ...keys });
  }
  adoptCommand(record, 'c', 'ACCOUNT_TRANSFER', record.now());
  insertCommandMember(record, {
    command_id: 'c',
    account_id: 'anna',
    local_id: 'named',
    stack_key: null,
    quantity: 1,
    destination: 'ben',
    price_receive_cents: null,
    state: 'QUEUED',
    input_json: JSON.stringify({ stableKey: 'fungible:500:3:81=0:-:-' }),
  });

  quoteNameTags(record.raw);
  quoteNameTags(record.raw);
  const rows = rowsOf(record, 'SELECT local_id, stable_key, group_key FROM item ORDER BY rowid');
  expect(rows).toEqual(
    units.map(([local_id, item]) => ({
      local_id,
      stable_key: stableKeyOf(item),
      group_key: groupKeyOf(item),
    })),
  );
  expect(new Set(rows.map(({ stable_key }) => stable_key)).size).toBe(4);
  expect(rowsOf(record, 'SELECT input_json FROM command_member')).toEqual([
    { input_json: JSON.stringify({ stableKey: rows[1]?.stable_key }) },
  ]);
});
