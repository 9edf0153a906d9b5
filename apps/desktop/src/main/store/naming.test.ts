/*
 * Checks how store entries are named and bought, through the router's store answers instead of the
 * naming functions directly. The engine is a mock that gives one fixed answer, and the catalogue
 * is a small one made for tests.
 */
import { expect, test, vi } from 'vitest';
import { itemsNamed } from '#catalogue/testing.ts';
import type { ShellServices } from '../router/services.ts';
import { storeAnswers } from '../router/store.ts';

function shellOver(answer: unknown) {
  const invoke = vi.fn(async () => answer);
  const services = { engineHost: { invoke }, catalogue: itemsNamed('Kilowatt Case Key') };
  return { invoke, answers: storeAnswers(services as object as ShellServices) };
}

const accountId = 'anna';

test('entries are named by the catalogue or by their keys, and only known ones are for sale', async () => {
  // One key for each case: named by the catalogue, in the table but not in the catalogue, in
  // neither, a word that plain objects inherit, and a key with runs of separators.
  const keys = ['community_33_key', 'item 6046', 'item 6047', 'constructor', '_crate--of  keys'];
  const { answers } = shellOver({ entries: keys.map((entryKey) => ({ entryKey })) });
  const sheet = await answers['store.sheet']?.({ type: 'store.sheet', accountId });
  expect(
    sheet?.entries.map(({ name, defIndex, purchasable }) => [name, defIndex, purchasable]),
  ).toEqual([
    ['Kilowatt Case Key', 1394, true],
    ['Item 6046', 6046, true],
    ['Item 6047', null, false],
    ['Constructor', null, false],
    ['Crate Of Keys', null, false],
  ]);
});

test('what is bought is what the table says, and nothing that it lacks', async () => {
  const { answers, invoke } = shellOver(null);
  const buy = async (...keys: string[]) =>
    answers['store.buy']?.({
      type: 'store.buy',
      commandId: 'c',
      accountId,
      lines: keys.map((entryKey) => ({
        entryKey,
        quantity: 2,
        unitPriceCents: 199,
        defIndex: 1394,
      })),
    });
  // One unknown line refuses the whole purchase. The single call expected below shows that nothing
  // of it reached the engine.
  await expect(buy('casket', 'item 6047')).rejects.toThrow(
    'No def index is known for store entry item 6047',
  );
  await buy('casket');
  // The page sent 1394 for `casket`, yet the engine is given the table's 1201.
  expect(invoke.mock.calls).toMatchObject([[{ lines: [{ defIndex: 1201, quantity: 2 }] }]]);
});
