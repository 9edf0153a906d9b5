import { expect, test } from 'vitest';
import { groupKeyOf, stableKeyOf } from '#engine/db/holdings/keys.ts';
import { openTestRecord, putAccount, putItem, rowsOf } from '#engine/db/testing.ts';
import { adoptCommand, insertCommandMember } from '#engine/db/work/commands.ts';
import { tellCharmPatternsApart } from './charm-patterns.ts';

test('charms of one kind are told apart by their patterns, also on their way', () => {
  const record = openTestRecord();
  putAccount(record);
  const charm = { defIndex: 1355, quality: 4 };
  const attributesOf = (pattern: number) => [
    { defIndex: 299, value: 12 },
    { defIndex: 306, value: pattern },
  ];
  const old = 'fungible:1355:4:299=12:-:-';
  for (const id of ['34', '99']) {
    putItem(record, 'anna', id, {
      def_index: 1355,
      quality: 4,
      asset_id: id,
      kit: '299=12',
      unit_kind: 'fungible',
      stable_key: old,
      group_key: old,
      attributes_json: JSON.stringify({ v: 1, 299: 12, 306: Number(id) }),
    });
  }
  adoptCommand(record, 'c', 'ACCOUNT_TRANSFER', record.now());
  for (const id of ['34', '99']) {
    insertCommandMember(record, {
      command_id: 'c',
      account_id: 'anna',
      local_id: id,
      stack_key: null,
      quantity: 1,
      destination: 'ben',
      price_receive_cents: null,
      state: 'QUEUED',
      input_json: JSON.stringify({ assetId: id, stableKey: old }),
    });
  }

  tellCharmPatternsApart(record.raw);
  tellCharmPatternsApart(record.raw);
  const keyOf = (pattern: number) =>
    stableKeyOf({ id: '1', ...charm, attributes: attributesOf(pattern) });
  expect(rowsOf(record, 'SELECT stable_key, group_key FROM item ORDER BY local_id')).toEqual(
    [34, 99].map((pattern) => ({
      stable_key: keyOf(pattern),
      group_key: groupKeyOf({ id: '1', ...charm, attributes: attributesOf(pattern) }),
    })),
  );
  expect(rowsOf(record, 'SELECT input_json FROM command_member ORDER BY local_id')).toEqual(
    [34, 99].map((pattern) => ({
      input_json: JSON.stringify({ assetId: String(pattern), stableKey: keyOf(pattern) }),
    })),
  );
});
