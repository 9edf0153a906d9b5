/*
 * Works on two accounts, cora and finn, in one window and checks that what happens to one is
 * neither lost nor spread to the other when the view changes. Commands are sent straight to the
 * desk with `invoke`, events on the venues are caused with `act`, and the window is used to stop
 * work and to read what it reports. The tests draw their items from the shared lists in `free`,
 * which the set-up fills.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { click, pressKey, textsOf } from '#renderer/testing/stage.ts';
import type { InventoryRow } from '#shared/answers/inventory.ts';
import type { Page as RowsPage } from '#shared/answers/page.ts';
import type { AnswerTo } from '#shared/answers/table.ts';
import { patiently } from '#shared/testing.ts';
import { csfloatKeyOf } from '../csfloat/state.ts';
import { act } from './door.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

// What the window of one account does to the others, and says of them.

const folder = mkdtempSync(join(tmpdir(), 'kestrova-out-of-view-'));
let desk: OpenDesk;
let page: Page;
/**
 * Items that no test has used yet, per account. `take` shortens these lists, so the tests do not
 * get each other's items.
 */
const free = { cora: [] as InventoryRow[], finn: [] as InventoryRow[] };

beforeAll(async () => {
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  page = desk.page;
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  for (const accountId of ['cora', 'finn'] as const) {
    await act(folder, 'setConfirms', accountId, { listings: false });
    const filter = { location: 'MAIN', tradableOnly: true };
    const command = { type: 'inventory.page', accountIds: [accountId], pageSize: 250, filter };
    // An inventory may still be loading after the sign-in, so it is asked for until at least one
    // item with a known wear can be traded.
    await vi.waitUntil(async () => {
      const { rows } = await invoke<RowsPage<InventoryRow>>(page, command);
      free[accountId] = rows.filter((row) => row.paintWear !== null && !row.cannotTrade);
      return free[accountId].length > 0;
    }, patiently);
  }
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * `splice` removes the items from the list as it hands them out, and gives fewer than `count` if
 * the list runs short. `terms` holds the price, under the field name that the command expects.
 */
const take = (accountId: 'cora' | 'finn', count: number, terms: object) =>
  free[accountId].splice(0, count).map(({ localId }) => ({ accountId, localId, ...terms }));

const inView = (name: string) => click(page, `.account-tab ::-p-text(${name})`);

test('a stop in the view of one account lets the others finish', async () => {
  // Both accounts go into one command. Sixty items leave cora with a queue to stop, while finn's
  // six have to get through.
  const members = [
    ...take('cora', 60, { priceReceiveCents: 5 }),
    ...take('finn', 6, { priceReceiveCents: 5 }),
  ];
  await inView('cora');
  const commandId = randomUUID();
  await invoke(page, { type: 'command.submit', commandId, kind: 'LIST', members, oneByOne: true });
  await pressKey(page, '.work');
  // A busy computer may draw none of the first steps.
  const titles = () => textsOf(page, '.command .title');
  // The title counts cora's 60 items and not the 66 of the whole command. Waiting for it makes
  // sure that the work has begun before the rest is removed.
  await expect.poll(titles).toContainEqual(expect.stringMatching(/^Listed \d+ of 60 items/));
  await pressKey(page, '.command header button::-p-text(Remove all queued)');
  await shows(page, '.command .hint ::-p-text(stopped)');
  await page.keyboard.press('Escape');
  await inView('finn');
  await pressKey(page, '.work');
  // A title without "of" tells that all six were listed, in spite of the stop.
  await shows(page, '.command .title ::-p-text(Listed 6 items)');
  await page.keyboard.press('Escape');
});

test('what an account owes, and what failed there, is told while another is in view', async () => {
  const accountId = 'cora';
  const apiKey = csfloatKeyOf(accountId);
  await invoke(page, { type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
  await invoke(page, { type: 'csfloat.refresh', accountId, eligibility: true });
  const members = take(accountId, 1, { priceCents: 900 });
  await invoke(page, { type: 'csfloat.list', commandId: randomUUID(), members });
  const listed = { type: 'listings.page', accountIds: [accountId], filter: { venue: 'CSFLOAT' } };
  // `waitFor` tries again as long as the callback throws, so the `expect` inside serves as the
  // condition: the id is read once exactly one listing is there.
  const listingId = await vi.waitFor(async () => {
    const { rows } = await invoke<AnswerTo<'listings.page'> & { kind: 'page' }>(page, listed);
    expect(rows).toHaveLength(1);
    return rows[0]?.listingId ?? '';
  }, patiently);
  // From here on finn is in view, so all that the window tells about cora concerns an account out
  // of view.
  await inView('finn');
  await act(folder, 'csfloatBuyerBuys', accountId, listingId);
  await invoke(page, { type: 'refresh.now', accountIds: [accountId] });
  await shows(page, '.waiting-pill[title="1 CSFloat sale waiting for you to send"]');
  await pressKey(page, '.waiting-pill');
  await expect.poll(() => textsOf(page, '.work-panel .command .title')).toEqual(['cora']);
  await page.keyboard.press('Escape');

  // The wallet holds 1,999.00 and the item would bring in 500.00 more, 2,499.00 in all. This
  // listing is meant to fail.
  await act(folder, 'setWallet', accountId, { balanceCents: 199_900 });
  const dear = take(accountId, 1, { priceReceiveCents: 50_000 });
  await invoke(page, {
    type: 'command.submit',
    commandId: randomUUID(),
    kind: 'LIST',
    members: dear,
  });
  await shows(page, '.toast ::-p-text(Trouble on an account)');
  await click(page, '.toast ::-p-text(Open work panel)');
  await shows(page, '.work-line[data-state=FAILED]');
});
