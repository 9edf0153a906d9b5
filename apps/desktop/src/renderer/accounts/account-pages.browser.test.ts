import { expect, test } from 'vitest';
import { busyDesk } from '../testing/desks.ts';
import { accountEntry, deskOf } from '../testing/fixtures.ts';
import { openSection } from '../testing/open-section.ts';
import { pressByKeys } from '../testing/press-by-keys.ts';
import { afterSuspension } from '../testing/settings.ts';
import { click, selectOption, setStage, textsOf } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';

const stage = setStage();

// Many of these take themselves away, or are disabled by their own press.
test.each([
  ['Overview', ['Copy Steam ID', 'Bring it back', 'Reset data…', 'Cancel', 'Open Steam settings']],
  ['Steam', ['What signing in allows', 'Reconnect CS2', 'Sign out', 'How history is read']],
  ['CSFloat', ['Bring stall back', 'Dismiss', 'Check now', 'Disconnect', 'Forget key']],
  ['Kestrova account', ['Sign in with Kestrova', 'Cancel', 'Sign in with Kestrova']],
])('no press on the page "%s" loses the keyboard its place', async (name, controls) => {
  const page = await stage.openWindow(new StandIn(busyDesk()));
  await page.addStyleTag({ content: '.toasts { display: none }' });
  await click(page, '.account-tab ::-p-text(north_desk)');
  await openSection(page, 'Settings');
  await click(page, `.settings-rail ::-p-text(${name})`);
  for (const control of controls) {
    await pressByKeys(page, control);
    await page.waitForFunction(() => !document.querySelector('.settings-page [aria-busy]'));
    await page.waitForSelector('.settings:focus-within, [role=dialog]:focus-within');
  }
});

test('whoever asks to connect CSFloat types the key at once, and reads the answer there', async () => {
  const shell = new StandIn(deskOf([accountEntry('north_desk')]));
  const page = await stage.openWindow(shell);
  await click(page, '.account-tab ::-p-text(north_desk)');
  await page.waitForSelector('::-p-text(Connect CSFloat)');
  await pressByKeys(page, 'Connect CSFloat');
  const field = await page.waitForSelector('[placeholder="Paste your developer key"]:focus');
  const top = () => field?.boundingBox().then((box) => box?.y);
  const before = await top();
  shell.answer(afterSuspension('north_desk'));
  await page.keyboard.type('a-key');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Connected to CSFloat account)');
  await page.waitForSelector('.settings-page ::-p-text(Standing)');
  expect(await top()).toBeLessThan(Number(before) + 200);
});

test("an account's figures stand in the base currency as well, once that is wanted", async () => {
  const fx = {
    base: 'USD',
    asOf: '2026-03-02',
    fetchedAt: '2026-03-02T12:00:00.000Z',
    stale: false,
    rates: { USD: 1, EUR: 0.9 },
  } as const;
  const page = await stage.openWindow(new StandIn({ ...busyDesk(), 'market.fx': () => fx }));
  await click(page, '.account-tab ::-p-text(north_desk)');
  await openSection(page, 'Settings');
  await click(page, '.settings-rail ::-p-text(General)');
  await selectOption(page, '[aria-label="Base currency"]', 'EUR');
  await click(page, '::-p-aria(Show account pages in base currency)');
  const figures: Record<string, string[]> = {};
  for (const name of ['Overview', 'Steam', 'CSFloat']) {
    await click(page, `.settings-rail ::-p-text(${name})`);
    await page.waitForSelector('.settings-page .in-base');
    figures[name] = await textsOf(page, '.settings-page .in-base');
  }
  const [steam, csfloat] = ['≈ 3 886,26€ EUR', ['≈ 1 156,05€ EUR', '≈ 190,79€ EUR']];
  expect(figures).toEqual({ Overview: [steam, ...csfloat], Steam: [steam], CSFloat: csfloat });
  await openSection(page, 'Inventory');
  await page.waitForSelector('.metrics .in-base ::-p-text(≈ 3 886,26€ EUR)');
});
