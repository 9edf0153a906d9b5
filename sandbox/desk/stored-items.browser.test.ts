import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openSection } from '#renderer/testing/open-section.ts';
import { click, focusOn, selectOption, textsOf, typeOver } from '#renderer/testing/stage.ts';
import { act } from './door.ts';
import { invoke, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

test('what lies in a storage unit is transferred, and something else listed on CSFloat', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-stored-'));
  const desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  const { page } = desk;
  onTestFinished(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const press = (selector: string) => click(page, selector);
  for (const accountId of ['quinn', 'finn']) await signIn(page, accountId);
  const apiKey = /finn-password.*\n.*API key is (\S+)\./.exec(desk.log())?.[1] ?? '';
  await invoke(page, { type: 'marketplace.connect', accountId: 'finn', venue: 'csfloat', apiKey });
  // It would see the item some minutes later.
  await act(folder, 'setOnCsfloat', 'finn', { copyMaxAgeMs: 10_000 });
  // A list of items does not follow what is read later.
  const stored = { type: 'inventory.page', accountIds: ['finn'], filter: { location: 'CASKET' } };
  const storedRows = async () => (await invoke<{ rows: unknown[] }>(page, stored)).rows.length;
  await expect.poll(storedRows).toBeGreaterThan(0);
  await press('.account-tab ::-p-text(finn)');
  await openSection(page, 'Inventory');
  await press('::-p-aria(Tiles)');
  await focusOn(page, '[aria-label="Filter inventory"]');
  for (const word of ['storage', 'f > 0.01']) {
    await page.keyboard.type(word);
    await page.keyboard.press('Enter');
  }
  await expect.poll(() => textsOf(page, '.chip')).toHaveLength(2);
  await shows(page, '.list[aria-busy=false] .tile');

  await press('.tile:not(:has(.listing-mark, .tile-busy))');
  await press('.action-tabs [role=tab]::-p-text(Transfer)');
  await selectOption(page, '[aria-label="Destination account"]', 'quinn');
  await press('.action-detail .button:not([aria-disabled])::-p-text(Transfer 1 item)');
  const offers = () => act(folder, 'offers', 'finn');
  await expect.poll(async () => (await offers()).length).toBe(1);
  const [offer] = await offers();
  await act(folder, 'confirmOffer', offer?.id ?? '');
  await expect.poll(async () => (await offers())[0]?.state).toBe(3);

  await press('.tile:not(:has(.listing-mark, .tile-busy))');
  await press('.action-tabs [role=tab]::-p-text(Stage listing)');
  const row = await page.waitForSelector('.dock-row:last-child .row-name > [title]');
  const name = await row?.evaluate((element) => element.getAttribute('title'));
  await press(`[aria-label="Marketplace for ${name}"] [title=CSFloat]`);
  await typeOver(page, `[aria-label="Buyer pays for ${name}"]`, '56.78');
  await press('.dock > footer .button');
  const listed = async () =>
    (await act(folder, 'csfloat', 'finn')).contracts.map(({ price, state }) => `${price} ${state}`);
  await expect.poll(listed).toEqual(['5678 listed']);
});
