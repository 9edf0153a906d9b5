import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, pressKey, textsOf } from '#renderer/testing/stage.ts';
import type { CsfloatPage } from '#shared/answers/csfloat.ts';
import { patiently } from '#shared/testing.ts';
import { act } from '../desk/door.ts';
import { invoke, type OpenDesk, openDesk, shows } from '../desk/open-desk.ts';
import { signIn } from '../desk/sign-in.ts';
import { csfloatKeyOf } from './state.ts';

const accountId = 'finn';
const CASE = 'Fracture Case';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-csfloat-window-'));
let desk: OpenDesk;
let page: Page;

const ask = <Answer>(type: string, fields: object = {}) =>
  invoke<Answer>(page, { type, accountId, ...fields });
const book = async (book: string) => (await ask<CsfloatPage>('csfloat.page', { book })).rows;
/** Has the engine read now what it would read in time. */
const look = () => ask('csfloat.refresh', { eligibility: false });

const listed = async () =>
  (await act(folder, 'csfloat', accountId)).contracts.filter(({ state }) => state === 'listed');

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, accountId);
  const apiKey = csfloatKeyOf(accountId);
  await ask('marketplace.connect', { venue: 'csfloat', apiKey });
  const skins = async () =>
    (await book('inventory')).filter(({ tradable, name }) => tradable && name.endsWith('Tested)'));
  await vi.waitUntil(async () => (await skins()).length > 1, patiently);
  const members = (await skins())
    .slice(0, 2)
    .map(({ localId }) => ({ accountId, localId, priceCents: 1250 }));
  await invoke(page, { type: 'csfloat.list', commandId: randomUUID(), members });
  await vi.waitUntil(async () => (await book('listings')).length === 2, patiently);
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('listings of a stall that is away stay in sight, and can be repriced and taken off', async () => {
  await openSection(page, 'Listings');
  await act(folder, 'setOnCsfloat', accountId, { away: true });
  await look();
  await expect
    .poll(() => textsOf(page, '.tile .caption'))
    .toEqual(Array(2).fill('Away: no buyer sees it'));
  const reprice = { type: 'csfloat.reprice', commandId: randomUUID(), force: true };
  const [first] = await listed();
  await invoke(page, { ...reprice, accountId, listingId: first?.id, priceCents: 1400 });
  await shows(page, '.tile ::-p-text($14.00)');
  await pressKey(
    page,
    '::-p-xpath(//*[@class="tile"][contains(., "$14.00")]//*[starts-with(@aria-label, "Delist ")])',
  );
  await pressKey(page, '[aria-label^="Yes, delist "]');
  await expect.poll(() => textsOf(page, '.tile .caption')).toContain('Delisted');
  expect((await listed()).map(({ price }) => price)).toEqual([1250]);
});

test('an item that its refunded buyer can still take, and then has, is told so', async () => {
  await act(folder, 'setOnCsfloat', accountId, { away: false });
  const [listing] = await listed();
  const sale = await act(folder, 'csfloatBuyerBuys', accountId, listing?.id ?? '');
  const offer = await act(folder, 'deliverOnCsfloat', accountId, sale.id);
  await act(folder, 'confirmOffer', offer.id);
  await look();
  await act(folder, 'endCsfloatSale', accountId, sale.id, 'failed');
  await look();
  await ask('trades.sync');
  await openSection(page, 'Trades');
  await shows(page, '.trade-state ::-p-text(Cancel this offer: CSFloat has refunded the buyer)');
  await act(folder, 'acceptOffer', offer.id);
  await ask('trades.sync');
  await shows(page, '.trade-state ::-p-text(The buyer has the item, and nobody pays for it)');
  await shows(page, '.trade-state ::-p-text(Steam can still reverse this trade until)');
  await pressKey(page, '.bell');
  await shows(page, '.notification ::-p-text(An item is gone unpaid)');
  await page.keyboard.press('Escape');
});

test('a buy order that sellers fill before its cancel arrives is told as filled', async () => {
  const terms = { market_hash_name: CASE, price: 30, qty: 2 };
  const order = await act(folder, 'placeBuyOrderOnCsfloat', accountId, terms);
  await look();
  await openSection(page, 'Buy orders');
  await click(page, '.button:not([aria-disabled])::-p-text(Refresh both venues)');
  await act(folder, 'arrange', 'csfloat-order-cancel', 'slow');
  await pressKey(page, `[aria-label="Cancel the buy order for ${CASE}"]`);
  await pressKey(page, `[aria-label="Yes, cancel the buy order for ${CASE}"]`);
  for (let unit = 0; unit < 2; unit += 1) {
    await act(folder, 'csfloatSellerFills', accountId, order.id);
  }
  await shows(page, '::-p-text(No open buy orders)');
  await look();
  await openSection(page, 'Records');
  await shows(page, '.record-row ::-p-text(Filled)');
});
