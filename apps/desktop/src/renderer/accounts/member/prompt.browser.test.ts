import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { KestrovaStatus } from '#shared/answers/member.ts';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import { deskOf, memberStatus } from '../../testing/fixtures.ts';
import { click, seriousFaults, setStage } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();
const PROMPT = '.member-prompt';

async function firstStart(): Promise<StandIn> {
  const shell = new StandIn(deskOf([]));
  await shell.invoke({ type: 'settings.prompts', ...{ prompts: DEFAULT_SETTINGS.prompts } });
  return shell;
}

/** The shell's member comes to another status, and the sidebar has heard of it. */
async function comeTo(page: Page, shell: StandIn, status: Partial<KestrovaStatus>, words: string) {
  shell.answer({ 'kestrova.status': () => memberStatus(status) });
  shell.notify('kestrova', 'kestrova-account');
  await page.waitForSelector(`.member ::-p-text(${words})`);
}

test('the prompt tells why a sign-in failed, goes with one that holds, and never comes back', async () => {
  const shell = await firstStart();
  const page = await stage.openWindow(shell);
  await page.waitForSelector(PROMPT);
  expect(await seriousFaults(page)).toEqual([]);
  await click(page, `${PROMPT} ::-p-text(Sign in with Kestrova)`);
  await comeTo(page, shell, { state: 'signingIn' }, 'Approve it in your browser');
  await page.waitForSelector(`${PROMPT} ::-p-text(Approve the sign-in)`);
  await comeTo(page, shell, { problem: 'declined' }, 'Not signed in');
  await page.waitForSelector(`${PROMPT} ::-p-text(The sign-in was declined in the browser.)`);
  await comeTo(page, shell, { state: 'unconfirmed' }, 'has not confirmed it');
  await page.waitForSelector(PROMPT, { hidden: true });
  await page.waitForSelector('.content:focus');
  expect(await page.$(':focus-visible')).toBeNull();
  await comeTo(page, shell, {}, 'Not signed in');
  await click(page, '::-p-text(Add your first account)');
  await click(page, '::-p-text(Back to the accounts)');
  await page.waitForSelector('.sign-in', { hidden: true });
  expect(await page.$(PROMPT)).toBeNull();
});

test('Escape puts the prompt off, and no ring is drawn around the page behind it', async () => {
  const page = await stage.openWindow(await firstStart());
  await page.waitForSelector(PROMPT);
  await page.keyboard.press('Escape');
  const content = await page.waitForSelector('.content:focus');
  expect(await content?.evaluate((it) => getComputedStyle(it).outlineStyle)).toBe('none');
});

test('"Skip for now" lasts until the next start, the tick beyond it', async () => {
  const shell = await firstStart();
  const page = await stage.openWindow(shell);
  await click(page, '::-p-text(Skip for now)');
  await page.waitForSelector(PROMPT, { hidden: true });
  await page.reload();
  await click(page, `${PROMPT} input`);
  await page.waitForSelector(`${PROMPT} input:checked`);

  // The status is known long before the settings are.
  shell.delay('settings.read', 300);
  await page.reload();
  await click(page, '.member');
  await page.waitForSelector('.settings-page ::-p-text(Sign in with Kestrova)');
  expect(await page.$(PROMPT)).toBeNull();
});
