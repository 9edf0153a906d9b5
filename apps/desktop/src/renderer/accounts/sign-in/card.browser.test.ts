import { expect, test } from 'vitest';
import { accountEntry, deskOf, steamConnection, tradersDesk } from '../../testing/fixtures.ts';
import { pressByKeys } from '../../testing/press-by-keys.ts';
import { click, seriousFaults, setStage } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();

const steam = () => new StandIn(deskOf([]));

test('an account is added by keyboard alone, with password and code', async () => {
  const shell = steam();
  const page = await stage.openWindow(shell);
  await pressByKeys(page, 'Add your first account');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('north');
  await page.keyboard.press('Tab');
  await page.keyboard.type('secret');
  shell.delay('auth.credentials', 1000);
  await page.keyboard.press('Enter');
  await page.waitForSelector('[type=password][readonly]:focus');
  await page.waitForSelector('.guard-code:focus');
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.type('ab-12 3');
  shell.answer({ 'accounts.list': () => [accountEntry('north')] });
  shell.delay('accounts.list', 500);
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('.account-tab:focus ::-p-text(north)');
  expect(shell.sent('auth.guard')).toMatchObject([{ code: 'AB123' }]);
});

test('Escape leaves the card, and a press beside it does not', async () => {
  const page = await stage.openWindow(steam());
  await click(page, '::-p-text(Add your first account)');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.mouse.click(1200, 700);
  await page.keyboard.type('n');
  expect(await page.$eval('input:focus', (field) => (field as HTMLInputElement).value)).toBe('n');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('::-p-text(Add your first account):focus');
});

test('a QR code is shown, given up and renewed by keyboard alone', async () => {
  const shell = steam();
  const page = await stage.openWindow(shell);
  await pressByKeys(page, 'Add your first account');
  await page.waitForSelector('[role=dialog] input:focus');
  await pressByKeys(page, 'QR code');
  await pressByKeys(page, 'Show QR code');
  await page.waitForSelector('img[alt="Steam sign-in QR code"]');
  expect(await seriousFaults(page)).toEqual([]);
  await pressByKeys(page, 'Cancel');
  await page.waitForSelector('.qr-start');
  // The second code expires, and the third is scanned.
  const isThird = () => shell.sent('auth.beginQr').length === 3;
  shell.answer({
    'auth.pollQr': () =>
      isThird() ? { kind: 'pending', remoteInteraction: true } : { kind: 'expired' },
  });
  await pressByKeys(page, 'Show QR code');
  await page.waitForSelector('::-p-text(This code expired)');
  await pressByKeys(page, 'Show a new code');
  await page.waitForSelector('::-p-text(Your phone has the request)');
  await pressByKeys(page, 'Back to the accounts');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(shell.sent('auth.beginQr')).toHaveLength(3);
});

test('a saved account is reconnected by keyboard alone', async () => {
  const dropped = steamConnection('north', { phase: 'SIGNED_OUT', steam: { kind: 'signed-out' } });
  const shell = new StandIn(deskOf([accountEntry('north')], [], [dropped]));
  shell.fail('session.connect', 'Steam did not answer.', 1);
  const page = await stage.openWindow(shell);
  await pressByKeys(page, 'Add account');
  await page.waitForSelector('.saved-accounts');
  await page.waitForSelector('[role=dialog] input:focus');
  expect(await seriousFaults(page)).toEqual([]);
  await pressByKeys(page, 'Reconnect as');
  await page.waitForSelector('::-p-text(Connected as north)');
});

test('a refused password is seen in the smallest window, moves no field and is typed again unseen', async () => {
  const shell = new StandIn(tradersDesk());
  shell.fail('auth.credentials', 'InvalidPassword', 1);
  const page = await stage.openWindow(shell);
  await page.setViewport({ width: 980, height: 680 });
  await pressByKeys(page, 'Add account');
  await page.waitForSelector('.saved-accounts');
  const field = await page.waitForSelector('[role=dialog] input:focus');
  await page.waitForFunction(() => document.getAnimations().length === 0);
  const before = await field?.boundingBox();
  await page.keyboard.type('north');
  await page.keyboard.press('Tab');
  await page.keyboard.type('wrong');
  await page.keyboard.press('Enter');
  const refusal = await page.waitForSelector('[role=dialog] [role=alert]');
  expect(await refusal?.isIntersectingViewport({ threshold: 0.9 })).toBe(true);
  expect(await field?.boundingBox()).toEqual(before);
  const password = await page.waitForSelector('[type=password]:focus');
  expect(await password?.evaluate((input) => (input as HTMLInputElement).value)).toBe('');
});
