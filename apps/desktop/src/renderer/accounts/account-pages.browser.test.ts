import { test } from 'vitest';
import { busyDesk } from '../testing/desks.ts';
import { openSection } from '../testing/open-section.ts';
import { pressByKeys } from '../testing/press-by-keys.ts';
import { setStage } from '../testing/stage.ts';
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
  await page.locator('.account-tab ::-p-text(north_desk)').click();
  await openSection(page, 'Settings');
  await page.locator(`.settings-rail ::-p-text(${name})`).click();
  for (const control of controls) {
    await pressByKeys(page, control);
    await page.waitForFunction(() => !document.querySelector('.settings-page [aria-busy]'));
    await page.waitForSelector('.settings:focus-within, [role=dialog]:focus-within');
  }
});
