/*
 * Checks that the judge reports an item for sale on both venues only while both listings stand, by
 * asking the same judge before and after the CSFloat one returns.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { AskedPrices } from './asked-prices.ts';
import { CsfloatJudge } from './csfloat-judge.ts';

test('an item that the desk has left for sale on both venues is told', async () => {
  const { rig, csfloat, market, ended, list, localId } = await openAnnasDesk();
  // Made before the item goes to Steam, since the judge must hear that request to know the listing
  // as the desk's.
  const judge = new CsfloatJudge(rig, new AskedPrices(Math.random), () => {});
  await ended(await list(['101']));
  const [listing] = csfloat.stall('anna');
  csfloat.delist('anna', listing?.id ?? '');
  await rig.ask({ type: 'refresh.now', accountIds: ['anna'] });
  const members = [{ accountId: 'anna', localId: localId('101'), priceReceiveCents: 900 }];
  await rig.ask({ type: 'command.submit', commandId: randomUUID(), kind: 'LIST', members });
  await rig.until(() => market.listings('anna').length === 1);
  const both = expect.stringContaining('101 was left for sale here and on Steam');
  expect(judge.faultsOf('anna')).not.toContainEqual(both);
  // Changes the sandbox's side alone, while the Steam listing still stands.
  Object.assign(listing ?? {}, { state: 'listed' });
  expect(judge.faultsOf('anna')).toContainEqual(both);
});
