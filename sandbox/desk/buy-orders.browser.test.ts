/*
 * Runs one long browser test against a sandbox desk started on a folder of its own. Orders are
 * placed straight in the sandbox's world through act, two on Steam and two on CSFloat, and the
 * window has to show them after a refresh. Changes and cancellations go the other way: they are
 * pressed in the window and checked in the world. The steps build on one another, so the list left
 * by one is what the next starts from.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, selectOption, typeOver } from '#renderer/testing/stage.ts';
import { csfloatKeyOf } from '../csfloat/state.ts';
import { act } from './door.ts';
import { invoke, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const accountId = 'quinn';

const REDLINE = 'AK-47 | Redline (Field-Tested)';
const ASIIMOV = 'AWP | Asiimov (Field-Tested)';
const CASE = 'Fracture Case';
const DUNE = 'P250 | Sand Dune (Field-Tested)';

test('buy orders on both venues are read, found, filled, changed and cancelled', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-buy-orders-'));
  const desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  // The folder goes after the process has ended, since a desk still shutting down could write into
  // it again.
  onTestFinished(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const { page } = desk;
  const press = (selector: string) => click(page, selector);
  // A button that carries aria-disabled, whatever its value, does not match.
  const refresh = () => press('.button:not([aria-disabled])::-p-text(Refresh both venues)');
  /** Each row as its name and its status. */
  const listed = () =>
    page.$$eval('.order', (orders) =>
      orders.map((order) => [
        order.querySelector('.row-name .cut')?.textContent,
        order.querySelector('.order-mark')?.ariaLabel,
      ]),
    );
  // Compares order as well as membership, and polls because the rows change some time after a
  // press.
  const lists = (...names: string[]) =>
    expect.poll(async () => (await listed()).map(([name]) => name)).toEqual(names);

  const onSteam = (hashName: string, priceCents: number, quantity: number) =>
    act(folder, 'placeBuyOrderElsewhere', accountId, { hashName, priceCents, quantity });
  const onCsfloat = (
    market_hash_name: string,
    price: number,
    qty: number,
    filters?: Record<string, unknown>,
  ) => act(folder, 'placeBuyOrderOnCsfloat', accountId, { market_hash_name, price, qty }, filters);
  await signIn(page, accountId);
  const cases = await onSteam(CASE, 30, 10);
  const dune = await onSteam(DUNE, 5, 1);
  const redline = await onCsfloat(REDLINE, 900, 3, { max_float: 0.3 });
  const asiimov = await onCsfloat(ASIIMOV, 2000, 1);
  const apiKey = csfloatKeyOf(accountId);
  await invoke(page, { type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
  await openSection(page, 'Buy orders');
  await refresh();
  await lists(REDLINE, ASIIMOV, CASE, DUNE);

  // Cheapest first, in cents: 5, 30, 900, 2000.
  await selectOption(page, '[aria-label="Sort buy orders by"]', 'price');
  await lists(DUNE, CASE, REDLINE, ASIIMOV);
  await press('[aria-label=Venue] ::-p-text(CSFloat)');
  await lists(REDLINE, ASIIMOV);
  await press('::-p-text(Reset filters)');
  await typeOver(page, '[aria-label="Filter buy orders"]', 'redline');
  // By name: Enter takes whichever suggestion stands first when it is pressed.
  await press('[role=option] ::-p-text("AK-47 | Redline")');
  await lists(REDLINE);
  await press('::-p-text(Reset filters)');

  // Four of ten cases leave that order open, and the one Sand Dune wanted closes its order. The
  // CSFloat calls name no count: the order for three stays open in part, the order for one goes.
  await act(folder, 'sellerFills', accountId, cases.id, 4);
  await act(folder, 'sellerFills', accountId, dune.id);
  await act(folder, 'csfloatSellerFills', accountId, redline.id);
  await act(folder, 'csfloatSellerFills', accountId, asiimov.id);
  await refresh();
  await expect.poll(listed).toEqual([
    [CASE, 'Part filled'],
    [REDLINE, 'Part filled'],
  ]);

  // page.$ looks once without waiting, which is enough because the poll above has already seen the
  // row. The Steam order offers no change, the CSFloat one does.
  expect(await page.$(`[aria-label="Change the buy order for ${CASE}"]`)).toBeNull();
  await press(`[aria-label="Change the buy order for ${REDLINE}"]`);
  for (const [label, text] of [
    ['Most to pay for one, in US dollars', '9.50'],
    ['How many are wanted', '4'],
    ['Lowest float', '0.15'],
    ['Highest float', '0.2'],
  ] as const) {
    await typeOver(page, `[aria-label="${label}"]`, text);
  }
  await page.keyboard.press('Enter');
  await press('::-p-text(Show all details)');
  await shows(page, '.order:has([aria-label="Part filled"]) ::-p-text(0.150 – 0.200)');
  await shows(page, '.order .money::-p-text($9.50)');
  // A list in toMatchObject must have the same length, so this also proves that the change left no
  // second order beside the old one. The typed 9.50 has become 950 cents.
  expect((await act(folder, 'csfloat', accountId)).buyOrders).toMatchObject([
    { price: 950, qty: 4, hybrid_properties: { min_float: 0.15, max_float: 0.2 } },
  ]);

  for (const name of [CASE, REDLINE]) {
    await press(`[aria-label="Cancel the buy order for ${name}"]`);
    await press(`[aria-label="Yes, cancel the buy order for ${name}"]`);
    await shows(page, `.notice ::-p-text("Cancelling ${name}")`);
  }
  await shows(page, '::-p-text(No open buy orders)');
  expect((await act(folder, 'csfloat', accountId)).buyOrders).toEqual([]);
  // Orders here carry an active flag, so what counts is that none is still active.
  const { buyOrders } = await act(folder, 'market', accountId);
  expect(buyOrders.filter(({ active }) => active)).toEqual([]);
});
