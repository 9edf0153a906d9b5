import { expect, test } from 'vitest';
import { openTestRecord, putAccount, putItem, putObservation, putRow } from '#engine/db/testing.ts';
import { marketNames } from './market-names.ts';

test('a kind is called what Steam called one of its units, in an inventory, a listing or a trade', () => {
  const record = openTestRecord();
  for (const id of ['anna', 'ben']) putAccount(record, id);
  const seen = putObservation(record, 'anna', 'gc-inventory');
  const walk = { first_seen_obs: seen, last_seen_obs: seen };
  const put = (paint: number, fields: object = {}, account = 'anna') =>
    putItem(record, account, `${account} ${paint}`, {
      paint_index: paint,
      asset_id: `${paint}`,
      last_seen_obs: seen,
      ...fields,
    });

  put(1401, { attributes_json: '{"2":1}' });
  putRow(record, 'asset_evidence', {
    ...{
      account_id: 'anna',
      asset_id: '1401',
      source: 'community',
      name: 'AK-47 | Shown (Well-Worn)',
    },
    ...{ tradable: 0, quantity: 1, class_id: '1', instance_id: '0', ...walk },
  });
  put(1402, { location: 'MISSING' }, 'ben');
  putRow(record, 'venue_order', {
    ...{ account_id: 'ben', order_id: 'o', venue: 'steam', side: 'SELL', local_id: 'ben 1402' },
    ...{ hash_name: 'AK-47 | Listed (Field-Tested)', state: 'OPEN', opened_at: record.now() },
    ...walk,
  });
  put(1403, { location: 'CASKET', casket_id: '9' });
  const line = { account_id: 'anna', side: 'RECEIVE', app_id: 730, context_id: '2', quantity: 1 };
  putRow(record, 'trade_line', {
    ...{ ...line, line_key: 'l', asset_id: '7', new_asset_id: '1403', class_id: '1' },
    ...{ instance_id: '0', market_hash_name: 'AK-47 | Traded (Factory New)', observation_id: seen },
  });
  put(1405);
  putRow(record, 'trade_line', {
    ...{ ...line, line_key: 'kept', asset_id: '1405', class_id: '1', instance_id: '0' },
    ...{ market_hash_name: 'AK-47 | Kept (Factory New)', observation_id: seen },
  });
  // Another account's asset may have had that number once.
  putRow(record, 'trade_line', {
    ...{ ...line, account_id: 'ben', line_key: 'l', asset_id: '8', new_asset_id: '1404' },
    ...{ class_id: '1', instance_id: '0', market_hash_name: 'Wrong', observation_id: seen },
  });
  put(1404);

  const keys = [1401, 1402, 1403, 1404, 1405, 1406].map((paint) => `7:${paint}:4:`);
  expect(marketNames(record, keys)).toEqual([
    { matchKey: keys[0], marketName: 'AK-47 | Shown (Well-Worn)', neverTrades: 1 },
    { matchKey: keys[1], marketName: 'AK-47 | Listed (Field-Tested)', neverTrades: 0 },
    { matchKey: keys[2], marketName: 'AK-47 | Traded (Factory New)', neverTrades: 0 },
    { matchKey: keys[4], marketName: 'AK-47 | Kept (Factory New)', neverTrades: 0 },
  ]);
});
