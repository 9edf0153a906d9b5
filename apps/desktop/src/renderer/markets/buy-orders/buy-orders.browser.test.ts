import { expect, test } from 'vitest';
import { engineBidding, someBuyOrders } from '../../testing/buy-orders.ts';
import { tradersDesk } from '../../testing/fixtures.ts';
import { openSection } from '../../testing/open-section.ts';
import { pressKey, seriousFaults, setStage, textsOf, typeOver } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();
const REDLINE = 'AK-47 | Redline (Field-Tested)';
const PRICE = '[aria-label="Most to pay for one, in US dollars"]';

/**
 * Waits for the first order to be drawn, so that a press cannot come before the list is there.
 * Tests that need a special book pass their own rows.
 */
async function openOrders(rows = someBuyOrders()) {
  const shell = new StandIn({ ...tradersDesk(), ...engineBidding(rows) });
  const page = await stage.openWindow(shell);
  await openSection(page, 'Buy orders');
  await page.waitForSelector('.order');
  const press = (selector: string) => pressKey(page, selector);
  return { page, shell, press };
}

test('a cancel is asked about first, and the keyboard keeps its place', async () => {
  const { page, shell, press } = await openOrders();
  const cancel = '[aria-label="Cancel the buy order for Fracture Case"]';
  await press('[aria-label="Show buy order details for AWP | Asiimov (Well-Worn)"]');
  // The arrow moves from one details button to the next, so this relies on the Fracture Case order
  // following the AWP one in the list.
  await page.keyboard.press('ArrowDown');
  await page.waitForSelector('[aria-label="Show buy order details for Fracture Case"]:focus');
  await press(cancel);
  await page.waitForSelector('[aria-label^="No, keep"]:focus');
  // The second half of a double click on "Cancel" is no answer.
  await page.$eval('[aria-label^="Yes, cancel"]', (yes) =>
    yes.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 })),
  );
  // Focus rests on the "No" answer, so Enter declines. An empty list of sent cancels then proves
  // both that and the ignored click.
  await page.keyboard.press('Enter');
  await page.waitForSelector(`${cancel}:focus`);
  expect(shell.sent('buyOrder.cancel')).toEqual([]);

  // Only one failure is queued: the first round of the loop is refused and the second goes
  // through, which is why the two notices differ.
  shell.fail('buyOrder.cancel', 'Connect this account first.', 1);
  for (const notice of ['The cancel was not sent', 'Cancelling Fracture Case']) {
    // Counted before the press, so that the poll shows a fresh read after a refused cancel as well
    // as after an accepted one.
    const { length: reads } = shell.sent('buyOrders.read');
    await press(cancel);
    await press('[aria-label^="Yes, cancel"]');
    await page.waitForSelector(`.notice ::-p-text(${notice})`);
    await expect.poll(() => shell.sent('buyOrders.read').length).toBeGreaterThan(reads);
  }
  expect(shell.sent('buyOrder.cancel')).toHaveLength(2);
});

test('what is typed outlives a failed read and a refusal, and Enter in a search saves nothing', async () => {
  const { page, shell, press } = await openOrders();
  await press(`[aria-label="Change the buy order for ${REDLINE}"]`);
  await page.waitForSelector(`${PRICE}:focus`);
  await page.waitForSelector('::-p-text(Nothing has changed yet)');
  // The editor selects the old price when it opens, so these keys replace it and 9.5 ends up as
  // 950 cents.
  await page.keyboard.type('9.5');
  await page.waitForSelector('::-p-text(CSFloat may count them together)');

  shell.fail('buyOrders.read', 'The record is busy.', 1);
  shell.notify('north_desk', 'csfloat-buy-orders');
  await press('::-p-text(Try again)');
  await page.waitForSelector(PRICE, { visible: true });
  await typeOver(page, '[aria-label="Add a sticker"]', 'crown');
  await page.waitForSelector('.found');
  expect(await seriousFaults(page)).toEqual([]);
  // Enter picks the first suggestion. The order already carries one such sticker, so the same name
  // now stands twice.
  await page.keyboard.press('Enter');
  expect(await textsOf(page, '.picked')).toEqual(['Crown (Foil)', 'Crown (Foil)']);
  await page.keyboard.type('kat');
  // This Escape only empties the search; the editor has to stay open for the steps below.
  await page.keyboard.press('Escape');
  expect(shell.sent('csfloat.buyOrderEdit')).toEqual([]);

  shell.fail('csfloat.buyOrderEdit', 'Refresh CSFloat buy orders first', 1);
  await press(PRICE);
  await page.waitForSelector('.notice ::-p-text(The change was not sent)');
  await page.waitForSelector('.order-editor [type=submit]:focus');
  await press('.order-editor [type=submit]:not([aria-disabled])');
  await page.waitForSelector('.notice ::-p-text(Queued, with the new filters)');
  await page.waitForSelector('.order-editor', { hidden: true });
  await press('[aria-label^="Change the buy order"]');
  await page.waitForSelector(PRICE);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[aria-label^="Change the buy order"]:focus');
  const [refused, taken] = shell.sent('csfloat.buyOrderEdit');
  expect(taken).toMatchObject({
    maxPriceCents: 950,
    constraints: { maxFloat: 0.2, appliedStickers: [{ sId: 76 }, { sId: 76 }] },
  });
  // A second attempt with the same terms is a new command with its own id.
  expect(taken?.commandId).not.toBe(refused?.commandId);
});

test('that all details are shown is remembered, and that one is folded is not', async () => {
  const { page, press } = await openOrders();
  await press('::-p-text(Show all details)');
  await page.waitForSelector('.order-details');
  await press('::-p-text(Hide buy order details)');
  await page.waitForSelector('::-p-text(3 filters)');
  // One order was folded before the reload, yet every order shows its details after it.
  await page.reload();
  await openSection(page, 'Buy orders');
  await page.waitForSelector('.order');
  expect(await page.$$('.order-details')).toHaveLength(someBuyOrders().length);
});

test('where nobody trades on CSFloat, only Steam is read again', async () => {
  const { page, shell, press } = await openOrders(
    someBuyOrders().filter(({ venue }) => venue === 'STEAM'),
  );
  await press('.button::-p-text(Refresh Steam)');
  await page.waitForSelector('::-p-text(No account in view is connected to Steam)');
  expect(shell.sent('buyOrders.refresh')).toMatchObject([{ venue: 'STEAM' }]);
});
