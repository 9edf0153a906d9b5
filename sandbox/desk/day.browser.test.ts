/*
 * Plays two accounts, cora and finn, through one day in the desk's window, while the other side of
 * the deals is done in the sandbox's world through act. Both sign in, a skin is put up for sale on
 * each venue, and shell and engine are killed before the answers arrive. A second desk on the same
 * folder then has to carry on with the sale, the buy order and a transfer. Money is checked
 * against the world's own sums, and at the end logs and files are searched for secrets.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { formatAmount } from '#renderer/lib/money/format.ts';
import { openSection } from '#renderer/testing/open-section.ts';
import {
  click,
  focusOn,
  pressButton,
  selectOption,
  textsOf,
  typeOver,
} from '#renderer/testing/stage.ts';
import type { LedgerPageRow } from '#shared/answers/records.ts';
import { csfloatKeyOf } from '../csfloat/state.ts';
import { act } from './door.ts';
import { filesTelling, formsOf } from './leaks.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

/** Ends shell and engine at one blow. The browser goes by itself once its pipe is gone. */
async function kill({ process: shell, ended }: OpenDesk): Promise<void> {
  // The equals signs drop the header, so a line is a process number followed by its command line.
  // parseInt below reads the leading number and stops at the blank.
  const ps = ['-o', 'pid=,args=', '--ppid', String(shell.pid)];
  const children = execFileSync('ps', ps, { encoding: 'utf8' }).split('\n');
  const engine = children.find((child) => child.includes('Engine Runtime'));
  if (!engine) throw new Error('The desk runs without an engine.');
  // The engine is looked up before the shell dies, since an orphan gets another parent and ps
  // would no longer list it under this one.
  shell.kill('SIGKILL');
  process.kill(Number.parseInt(engine, 10), 'SIGKILL');
  await ended;
}

/** What the desk itself has said. Before it speaks, its sandbox prints what people are to type. */
const wordsOf = (desk: OpenDesk) => desk.log().split('a moment after it appears.')[1];

test("a trader's day, by presses alone, through a crash", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-day-'));
  async function open(): Promise<OpenDesk> {
    const opened = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'), {
      prompt: true,
    });
    return opened;
  }
  let desk = await open();
  // Both are reassigned after the crash. The helpers read them when called, so they act on
  // whichever desk is running.
  let { page } = desk;
  onTestFinished(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const press = (selector: string) => click(page, selector);
  const lookAt = (account: string) => press(`.account-tab ::-p-text(${account})`);
  /** As the button itself advises after a change elsewhere. */
  const refresh = () => press('[title^="Everything refreshes"]:not([aria-disabled=true])');

  /** Selects the first tradable skin that lies there and is neither for sale nor busy. */
  async function pickSkin(account: string, place: string): Promise<void> {
    await lookAt(account);
    await focusOn(page, '[aria-label="Filter inventory"]');
    for (const word of [place, 'tradable', 'f > 0.01']) {
      await page.keyboard.type(word);
      await page.keyboard.press('Enter');
    }
    // Three chips show that each word has become a filter. This holds only if no filter was left
    // from before, so stageSkin resets them when it is done.
    await expect.poll(() => textsOf(page, '.chip')).toHaveLength(3);
    await shows(page, '.list[aria-busy=false] .tile');
    await press('.tile:not(:has(.listing-mark, .tile-busy))');
  }

  /** Answers the name by which the listing workspace calls it. */
  async function stageSkin(account: string, place: string): Promise<string> {
    await pickSkin(account, place);
    await press('.action-tabs [role=tab]::-p-text(Stage listing)');
    const row = await page.waitForSelector('.dock-row:last-child .row-name > [title]');
    const name = await row?.evaluate((element) => element.getAttribute('title'));
    await press('[title^="Fold the listing workspace"]');
    await press('::-p-text(Reset filters)');
    return name ?? '';
  }

  /** The portfolio's total is what the sandbox's own wallets and prices come to. */
  async function expectWorth(): Promise<void> {
    // Summed once before the poll, so the prices must stay put until the window shows the same
    // total. CSFloat's balance is counted for finn alone, wallets and items for both.
    let cents = (await act(folder, 'csfloat', 'finn')).balanceCents;
    for (const account of ['cora', 'finn']) {
      cents += (await act(folder, 'market', account)).wallet.balanceCents;
      cents += await act(folder, 'worthOfItems', account);
    }
    await lookAt('All accounts');
    await openSection(page, 'Portfolio');
    await expect
      .poll(() => page.$eval('.figure-hero .money', (total) => total.textContent))
      .toBe(`≈ ${formatAmount(cents, 'USD')}`);
  }

  /** All that was ever for sale. */
  async function offered(): Promise<string[]> {
    const { listings } = await act(folder, 'market', 'cora');
    const { contracts } = await act(folder, 'csfloat', 'finn');
    return [
      ...listings.map(({ priceCents, state }) => `${priceCents} ${state}`),
      ...contracts.map(({ price, state }) => `${price} ${state}`),
    ];
  }

  await act(folder, 'holdPricesStill');
  const wanted = { hashName: 'Fracture Case', priceCents: 30, quantity: 1 };
  const buyOrder = await act(folder, 'placeBuyOrderElsewhere', 'cora', wanted);
  await pressButton(page, 'Sign in with Kestrova');
  await page.waitForSelector('.member-prompt', { hidden: true });
  await signIn(page, 'cora', 'K3STR');
  await signIn(page, 'finn');
  await openSection(page, 'Settings');
  await press('.settings-rail ::-p-text(CSFloat)');
  await typeOver(page, 'input[type=password]', csfloatKeyOf('finn'));
  await page.keyboard.press('Enter');
  await shows(page, '::-p-text(Replace key)');
  await expectWorth();

  await openSection(page, 'Inventory');
  await press('::-p-aria(Tiles)');
  const onSteam = await stageSkin('cora', 'storage');
  const onCsfloat = await stageSkin('finn', 'inventory');
  await press('.workspace-pill');
  await typeOver(page, `[aria-label="You receive for ${onSteam}"]`, '12.34');
  // The marketplace is chosen before the price, because the price field is then found by what the
  // buyer pays instead of what the seller receives.
  await press(`[aria-label="Marketplace for ${onCsfloat}"] [title=CSFloat]`);
  await typeOver(page, `[aria-label="Buyer pays for ${onCsfloat}"]`, '56.78');
  // Both venues do as they are asked, and the desk is dead before it hears of it.
  await act(folder, 'arrange', 'market-sell', 'silent');
  await act(folder, 'arrange', 'csfloat-list', 'silent');
  await press('.dock > footer .button');
  await expect.poll(offered).toEqual(['1234 to-confirm', '5678 listed']);
  // Asked while the engine lives, for the world that knows them is in its process.
  const secrets = await act(folder, 'secrets');
  await kill(desk);
  const words = [wordsOf(desk)];

  desk = await open();
  page = desk.page;
  await lookAt('cora');
  await shows(page, '.waiting-pill');
  await act(folder, 'confirmOnMarket', 'cora');
  await refresh();
  await page.waitForSelector('.waiting-pill', { hidden: true });
  const [listing] = (await act(folder, 'market', 'cora')).listings;
  await act(folder, 'buyerBuys', 'cora', listing?.id ?? '');
  await act(folder, 'sellerFills', 'cora', buyOrder.id);
  await refresh();
  await press('.bell[data-unseen]');
  await shows(page, '.notification ::-p-text(A buy order was filled)');
  await page.keyboard.press('Escape');
  // Until it has gone, the drawer takes the presses beside it.
  await page.waitForSelector('.drawer', { hidden: true });

  // A sale of 12.34 less a purchase of 0.30 adds 12.04 to a wallet of 100.00.
  await shows(page, '.account-tab ::-p-text($112.04 USD)');
  await expectWorth();
  await openSection(page, 'Records');
  await press('[role=tab]::-p-text(Ledger)');
  await shows(page, '.record-row ::-p-text($12.34 USD)');
  const command = { type: 'ledger.page', accountIds: ['cora'], pageSize: 10 };
  // Sales count up, any other kind counts down together with its fee, and a missing amount counts
  // as nothing. A purchase whose amount and fee make 30 cents gives -30, so the sum settles at
  // 1204.
  const booked = async () => {
    const { rows } = await invoke<{ rows: LedgerPageRow[] }>(page, command);
    return rows
      .map(({ kind, amountCents, feeCents }) =>
        kind === 'MARKET_SALE' ? amountCents : -((amountCents ?? 0) + (feeCents ?? 0)),
      )
      .reduce((sum, cents) => (sum ?? 0) + (cents ?? 0), 0);
  };
  // Steam's history may tell of the sale before it tells of what was bought.
  await expect.poll(booked).toBe(1234 - 30);

  await openSection(page, 'Inventory');
  // The skin still for sale on CSFloat carries a listing mark, so the pick falls on another one.
  await pickSkin('finn', 'inventory');
  await press('.action-tabs [role=tab]::-p-text(Transfer)');
  await selectOption(page, '[aria-label="Destination account"]', 'cora');
  await press('.action-detail .button:not([aria-disabled])::-p-text(Transfer 1 item)');
  await shows(page, '.waiting-pill');
  const [offer] = await act(folder, 'offers', 'finn');
  await act(folder, 'confirmOffer', offer?.id ?? '');
  await openSection(page, 'Trades');
  await shows(page, '.trade-row ::-p-text(Transfer to cora)');
  await refresh();
  await shows(page, '.trade-header .badge ::-p-text(Reversal period)');
  // One entry per venue: starting again after the unheard answers has not put either skin up a
  // second time.
  expect(await offered()).toEqual(['1234 sold', '5678 listed']);

  // The second run may have brought new secrets, and they can be asked for only until the desk
  // closes.
  secrets.push(...(await act(folder, 'secrets')));
  expect(await desk.close()).toBe(0);
  words.push(wordsOf(desk));
  for (const said of words) {
    expect(said).toContain('Engine Runtime ready');
    expect(secrets.filter((secret) => said?.includes(secret))).toEqual([]);
  }
  expect(filesTelling(folder, secrets)).toEqual([]);
  // The search itself finds what is there to find.
  const planted = secrets.slice(0, 3).flatMap(formsOf);
  // Each form gets a file of its own, behind the bytes of another character, so that the search
  // has to find it away from the start.
  for (const [index, form] of planted.entries())
    writeFileSync(join(folder, `planted-${index}`), Buffer.concat([Buffer.from('…'), form]));
  expect(filesTelling(folder, secrets)).toHaveLength(planted.length);
});
