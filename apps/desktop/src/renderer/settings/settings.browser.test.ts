/*
 * Drives the settings page in a browser while a StandIn in the test's own process plays the shell.
 * A test prepares the shell's answers, opens the window over it, presses things by their visible
 * or accessible names, then looks at the page's text and, in several tests, at the commands the
 * shell was sent. Saving is asynchronous, so text is polled for, and a single check that something
 * is absent comes after a wait which shows that the page has moved on. A failure has to be set
 * before the press that should meet it.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import {
  accountEntry,
  deskOf,
  memberStatus,
  steamConnection,
  tradersDesk,
} from '../testing/fixtures.ts';
import { afterSuspension } from '../testing/settings.ts';
import {
  click,
  focusOn,
  pressButton as press,
  selectOption,
  seriousFaults,
  setStage,
  textsOf,
  typeOver,
} from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';
import { engineWorking, owedRow } from '../testing/work.ts';

const stage = setStage();

const flip = (page: Page, name: string) =>
  click(page, `::-p-aria([name="${name}"][role="checkbox"])`);
/**
 * Joins the text of whatever matches with commas and polls until the wanted part is in it. It
 * proves that a text comes, not that another has gone; texts of two matched elements have a comma
 * between them.
 */
const reads = (page: Page, text: string, within = '.settings-page') =>
  expect.poll(async () => (await textsOf(page, within)).join()).toContain(text);
const turnTo = (page: Page, label: string) => click(page, `.settings-rail ::-p-text(${label})`);

/**
 * Without an account the page stays on what Settings shows first, which is where the general
 * choices are.
 */
async function openSettings(shell: StandIn, account?: string): Promise<Page> {
  const page = await stage.openWindow(shell);
  // A toast may have a button of the same name.
  await page.addStyleTag({ content: '.toasts { display: none }' });
  await press(page, 'Pin navigation');
  await press(page, 'Settings');
  if (account) await press(page, `Select ${account}`);
  return page;
}

test('each general choice is stored whole, and one that fails changes nothing', async () => {
  const shell = new StandIn(tradersDesk());
  const page = await openSettings(shell);
  const theme = () => page.evaluate(() => document.documentElement.dataset.theme);
  // The 1 limits the failure to one call: Neon is refused, and Light, chosen right after, is
  // stored.
  shell.fail('settings.write', 'The disk is full.', 1);
  await click(page, '::-p-aria(Neon)');
  await reads(page, 'The theme could not be saved: The disk is full.');
  // Checked after the message has come. Any sooner, "dark" would hold simply because the shell had
  // not answered yet.
  expect(await theme()).toBe('dark');
  await click(page, '::-p-aria(Light)');
  await expect.poll(theme).toBe('light');

  await selectOption(page, 'select[aria-label="Base currency"]', 'EUR');
  await reads(page, 'EUR (€), chosen here.');

  const stickers = '[aria-label^="Stickers,"]';
  // 101 is just past the range. It must be refused in the page, with the focus back in the field
  // so that it can be corrected.
  await typeOver(page, stickers, '101');
  await page.keyboard.press('Enter');
  await reads(page, 'A share is a percentage from 0 to 100.');
  await page.waitForSelector(`${stickers}:focus`);
  // The comma is read as a decimal point, giving 12.5, and leaving the field with Tab saves it
  // just as Enter would.
  await typeOver(page, stickers, '12,5');
  await page.keyboard.press('Tab');
  await press(page, 'Use the defaults');
  // Exactly two commands: the refused 101 was not sent, and the first carries the whole object,
  // with the other shares at their defaults, not just the share that changed.
  await expect
    .poll(() => shell.sent('settings.appliedValue').map((sent) => sent.appliedValue))
    .toEqual([
      { ...DEFAULT_SETTINGS.appliedValue, mixedStickerPercent: 12.5 },
      DEFAULT_SETTINGS.appliedValue,
    ]);

  await flip(page, 'Protect against double listing');
  await reads(page, 'Double-listing protection is off');
  // Someone using the keyboard must not lose their place once the choice is saved.
  await page.waitForSelector('.switch input:focus');
  expect(await seriousFaults(page)).toEqual([]);
});

test('a stored time zone that the browser does not list is still the one shown', async () => {
  const shell = new StandIn(tradersDesk());
  // Sent straight to the shell before the window opens, so the zone is already stored when the
  // page first asks for it.
  await shell.invoke({ type: 'settings.time', ...{ time: { zone: 'US/Hawaii' } } });
  const page = await openSettings(shell);
  // The panel adds an entry of its own for a stored zone that is not among its choices. The sign
  // is a true minus, as utcOffsetLabel writes it, not a hyphen.
  await reads(page, 'US/Hawaii (UTC−10)', '[aria-label="Time zone"] :checked');
  // The choices wait until somebody comes for them.
  await page.hover('[aria-label="Time zone"]');
  await selectOption(page, '[aria-label="Time zone"]', 'UTC');
  await reads(page, 'UTC (UTC)', '.caption');
  // Each letter typed on a closed list is a choice of its own.
  shell.delay('settings.time', 30);
  await focusOn(page, '[aria-label="Time zone"]');
  // Belgrade comes before Berlin, so "Europe/Be" ends there. Shorter beginnings may choose other
  // zones on the way, and their delayed saves must not win over the last one.
  await page.keyboard.type('Europe/Be');
  await reads(page, 'Europe/Belgrade', '.caption');
  // The pause that begins another word.
  await focusOn(page, '[aria-label="Base currency"]');
  await focusOn(page, '[aria-label="Time zone"]');
  // Matches the "By city" group, whose entries begin with what follows the last slash but hold the
  // full zone name as their value.
  await page.keyboard.type('kolkata');
  await reads(page, 'Asia/Kolkata (UTC+5:30)', '.caption');
  // Two entries share this value, and the box must settle on the plain one, not on "Kolkata
  // (UTC+5:30)". Its offset appears once useOffsets has been through the whole list, which may
  // take a while.
  await reads(page, 'Asia/Kolkata (UTC+5:30)', '[aria-label="Time zone"] :checked');
});

test('what needs the trader is counted on the rail, and answered with its button', async () => {
  const shell = new StandIn({ ...tradersDesk(), ...afterSuspension('north_desk') });
  const page = await openSettings(shell, 'north_desk');
  // The label and its count are neighbouring elements with no space between them, so this is
  // "Overview" with a count of 2. Bringing the stall back leaves 1.
  await reads(page, 'Overview2', '.settings-rail');
  expect(await seriousFaults(page)).toEqual([]);
  shell.fail('marketplace.stall', 'CSFloat did not answer.', 1);
  await press(page, 'Bring it back');
  await reads(page, 'CSFloat did not answer.');
  await press(page, 'Bring it back');
  await reads(page, 'Stall is back');
  await reads(page, 'Overview1', '.settings-rail');
  // The button went with what it was for.
  await page.waitForSelector('.settings-scroll:focus-within');

  await press(page, 'Open CSFloat settings');
  await reads(page, 'Suspension ended');
  await page.waitForSelector('.settings-scroll:focus-within');
  expect(await seriousFaults(page)).toEqual([]);
  await press(page, 'Dismiss');
  // A reload draws the page anew, so a notice that was merely hidden in the page's memory would
  // come back here.
  await page.reload();
  await press(page, 'Settings');
  await click(page, '.account-tab ::-p-text(north_desk)');
  // Waiting for this line first shows that the account's page is drawn; an empty list of notices
  // would otherwise prove nothing.
  await reads(page, 'Improves in 56 days');
  expect(await textsOf(page, '.settings-page .notice')).toEqual([]);
});

test("without the maker's services nothing is offered that needs them, and rates are said to be missing", async () => {
  const shell = new StandIn(tradersDesk());
  const absent = () => memberStatus({ state: 'absent' });
  shell.answer({ 'kestrova.status': absent });
  const page = await openSettings(shell);
  await reads(page, 'No exchange rates have come yet');
  // On an array toContain looks for an equal entry, so this is about the rail item itself; the
  // next check joins the texts to look for a part of one.
  await expect
    .poll(() => textsOf(page, '.settings-rail .nav-item'))
    .not.toContain('Kestrova account');
  await expect
    .poll(async () => (await textsOf(page, '.settings-page')).join())
    .not.toContain('Sticker and charm value');
  const rates = { USD: 1, EUR: 0.9 };
  const today = new Date().toISOString();
  const fx = {
    base: 'USD',
    asOf: today.slice(0, 10),
    fetchedAt: today,
    stale: false,
    rates,
  } as const;
  shell.answer({ 'market.fx': () => fx });
  // Reaches the window's listeners, so rates that come late must take the message away without a
  // reload.
  shell.notify('market', 'market');
  await expect
    .poll(async () => (await textsOf(page, '.settings-page')).join())
    .not.toContain('No exchange rates');
});

test("the member's indicator turns settings that are open already", async () => {
  const page = await openSettings(new StandIn(tradersDesk()));
  // Settings must be on screen before the click, or this would test opening them and not turning
  // them.
  await reads(page, 'Appearance');
  await click(page, '.member');
  await reads(page, 'Sign in with Kestrova');
});

async function openCsfloat(shell: StandIn): Promise<Page> {
  const page = await openSettings(shell, 'north_desk');
  await press(page, 'Open CSFloat settings');
  return page;
}

test('a key that is disconnected or forgotten leaves nothing that speaks of a connection', async () => {
  const shell = new StandIn({ ...tradersDesk(), ...afterSuspension('north_desk') });
  const page = await openCsfloat(shell);
  await typeOver(page, '.key-form input', 'a-new-key ');
  await page.keyboard.press('Enter');
  await reads(page, 'Connected to CSFloat account 76561198040112233.');
  // The space at the end is expected too: the key goes to the shell as it was typed.
  expect(shell.sent('marketplace.connect')).toMatchObject([{ apiKey: 'a-new-key ' }]);
  // The key must not linger in the page once it is sent. A form that has gone altogether passes as
  // well.
  await page.waitForFunction(
    () => !document.querySelector<HTMLInputElement>('.key-form input')?.value,
  );

  await press(page, 'Disconnect');
  // The checks below look once and do not poll, so they rely on this wait for the disconnected
  // state.
  await page.waitForSelector('.standing-meter[aria-label="Standing not read"]');
  expect((await textsOf(page, '.settings-page')).join()).not.toMatch(/Connected|\$|Suspension/);
  expect(await page.$$('.settings-page .switch input:enabled')).toHaveLength(0);
  // "Forget key" is still offered because disconnecting keeps the saved key; forgetting it is a
  // separate step.
  expect(await textsOf(page, '.settings-page .button-row button')).toEqual([
    'Connect',
    'Forget key',
  ]);

  shell.fail('marketplace.disconnect', 'The vault is locked.', 1);
  await press(page, 'Forget key');
  await reads(page, 'The vault is locked.');
  await press(page, 'Forget key');
  await reads(page, 'forgotten');
  expect(await page.$('.settings-page [title^="The key is saved"]')).toBeNull();
  // The shell records a refused command too, hence "forget" twice: once for the locked vault and
  // once for the press that worked.
  expect(shell.sent('marketplace.disconnect').map(({ mode }) => mode)).toEqual([
    'disconnect',
    'forget',
    'forget',
  ]);
});

test('eligibility is called refreshed only when CSFloat has answered', async () => {
  // The answer below reads this variable at the time of the call. While it holds a text the
  // command itself succeeds but its observation is incomplete; with null, complete becomes true.
  // The page has to judge by the observation, not by the command having returned.
  let reason: string | null = 'CSFloat inventory unavailable';
  const shell = new StandIn({
    ...tradersDesk(),
    ...afterSuspension('north_desk'),
    'csfloat.refresh': ({ accountId }) => ({
      accountId,
      policy: { preventDuplicates: true, version: 1 },
      observations: [{ surface: 'csfloat-inventory', observedAt: null, complete: !reason, reason }],
      conflicts: [],
    }),
  });
  const page = await openCsfloat(shell);
  await press(page, 'Refresh eligibility');
  await reads(page, 'Eligibility was not refreshed: CSFloat inventory unavailable.');
  reason = null;
  await press(page, 'Refresh eligibility');
  await reads(page, 'Eligibility refreshed from CSFloat and Steam');
  expect(shell.sent('csfloat.refresh').map(({ eligibility }) => eligibility)).toEqual([true, true]);
});

test('the Steam page signs its own account in again, and keeps what starts at launch', async () => {
  const expired = steamConnection('ada', {
    phase: 'EXPIRED',
    steam: { kind: 'expired', reason: 'no-refresh-token' },
    lastError: 'AccessDenied',
  });
  // Connecting answers with the same expired state, so pressing "Sign in" cannot succeed quietly
  // and has to lead to the dialog.
  const shell = new StandIn({
    ...deskOf([accountEntry('ada')], [], [expired]),
    'session.connect': () => expired,
  });
  const page = await openSettings(shell, 'ada');
  await turnTo(page, 'Steam');
  await reads(page, 'Steam would not accept the saved sessionAccessDenied');
  await flip(page, 'Sign in to Steam');
  await page.waitForSelector('.switch:nth-child(1) :enabled:not(:checked)');
  // With signing in turned off, the second switch shows off and cannot be changed, yet the command
  // below still carries cs2: true. The earlier choice is kept, not overwritten by what is shown.
  await page.waitForSelector('.switch:nth-child(2) :disabled:not(:checked)');
  expect(shell.sent('settings.launch')).toMatchObject([
    { accountId: 'ada', launch: { signIn: false, cs2: true } },
  ]);
  expect(await seriousFaults(page)).toEqual([]);
  await press(page, 'Sign in');
  await reads(page, 'Sign in as ada', '[role=dialog]');
});

test('removing an account tells of the offers that Steam still holds', async () => {
  // The account has two rows of work, of which one is a trade offer; the dialog's "cancel it
  // there" speaks of a single one.
  const offer = owedRow('Kilowatt Case', { kind: 'TRADE_OFFER', accountId: 'ada' });
  const listing = owedRow('AK-47 | Redline', { accountId: 'ada' });
  const shell = new StandIn({
    ...deskOf([accountEntry('ada')]),
    ...engineWorking([], [offer, listing]),
  });
  const page = await openSettings(shell, 'ada');
  await press(page, 'Remove account…');
  await reads(page, 'to keep its items, cancel it there.', '[role=dialog]');
});

test('a reset that is refused cannot be confirmed, and one that fails reconnects everyone', async () => {
  const shell = new StandIn({
    ...deskOf([accountEntry('ada')]),
    'accounts.clearable': () => ({ refusal: 'A transfer is still in progress.' }),
    'accounts.reset': ({ accountId }) => ({
      ok: false,
      accountId,
      mode: 'reset',
      error: 'The record is locked.',
    }),
  });
  const page = await openSettings(shell, 'ada');
  await press(page, 'Reset data…');
  await page.waitForSelector('[role=dialog] input:read-only');
  await press(page, 'Cancel');

  // Replaces the refusal before the dialog is opened again, so the second opening must ask anew
  // and not reuse the first answer.
  shell.answer({ 'accounts.clearable': () => ({ refusal: null }) });
  await press(page, 'Reset data…');
  // Spaces around the name are forgiven when it is typed to confirm.
  await typeOver(page, '[role=dialog] input', ' ada ');
  await page.keyboard.press('Enter');
  await reads(page, 'The record is locked.', '[role=dialog]');
  await page.waitForSelector('[role=dialog] input:focus');
  // Counts the whole run, so connections asked for before the reset are included. It is polled
  // because the reconnecting may follow the message.
  await expect.poll(() => shell.sent('session.connect')).toHaveLength(2);
});
