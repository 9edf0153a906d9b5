import { expect, test } from 'vitest';
import type { StorePurchaseRecord, StorePurchaseState } from '#shared/answers/store.ts';
import { holdings } from '../../testing/fixtures.ts';
import { click, seriousFaults, setStage, textsOf, typeOver } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();
const accountId = 'anna';
const at = '2026-01-02T03:04:05.000Z';

const purchase = (state: StorePurchaseState): StorePurchaseRecord => ({
  id: state,
  commandId: state,
  accountId,
  state,
  currency: 1,
  requestedTotalCents: 199,
  sheetVersion: 7,
  txnId: null,
  itemIds: [],
  createdAt: at,
  updatedAt: at,
  error: null,
  lines: [],
});

test('a buy that failed is pressed again under the same id, until the choice changes', async () => {
  const sent: string[] = [];
  const rows = [purchase('ADMITTED'), purchase('FINALISING'), purchase('UNRESOLVED')];
  const shell = new StandIn({
    'portfolio.read': () => [holdings(accountId, { availableToCommitCents: 1000 })],
    'store.purchases': () => ({ accountId, rows, nextCursor: null, stalePage: false }),
    'store.sheet': () => ({
      accountId,
      version: 7,
      currency: 1,
      currencyLabel: 'USD',
      observedAt: at,
      parseState: 'PARSED',
      observationComplete: true,
      entries: [
        {
          entryKey: 'casket',
          categoryTags: '',
          priceCents: 199,
          salePriceCents: null,
          defIndex: 1201,
          name: 'Storage Unit',
          imageUrl: null,
          purchasable: true,
          reason: null,
        },
      ],
    }),
    'store.buy': ({ commandId }) => {
      throw new Error(`No answer to press ${sent.push(commandId)}`);
    },
  });
  const page = await stage.openScene('store', shell);
  for (const [press, quantity] of ['2', null, '3'].entries()) {
    if (quantity) await typeOver(page, '[aria-label="Quantity of Storage Unit"]', quantity);
    await click(page, '.store-total button:not([aria-disabled])');
    await page.waitForSelector(`::-p-text(No answer to press ${press + 1})`);
  }
  expect(sent.map((id) => sent.indexOf(id))).toEqual([0, 0, 2]);
  expect(await textsOf(page, '.store-purchase button')).toEqual(['Cancel', 'Cancel', 'Continue']);
  expect(await seriousFaults(page)).toEqual([]);
});
