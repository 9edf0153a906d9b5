import { expect, test } from 'vitest';
import { accountEntry, deskOf } from '../../testing/fixtures.ts';
import { seriousFaults, setStage } from '../../testing/stage.ts';
import { StandIn } from '../../testing/stand-in.ts';

const stage = setStage();

const north = {
  kind: 'authed' as const,
  accountId: 'north',
  accountName: 'north',
  steamId64: '76561198000000001',
};

function steam(): StandIn {
  return new StandIn({
    ...deskOf([]),
    'auth.credentials': () => ({
      kind: 'guard-prompt',
      sessionHandle: 'login',
      methods: ['device-code'],
      expiresAtMs: 0,
    }),
    'auth.pollQr': () => ({ kind: 'pending', remoteInteraction: false }),
    'auth.guard': () => north,
    'auth.cancel': () => ({ kind: 'cancelled' }),
    'session.connect': () => {
      throw new Error('Not part of this test');
    },
  });
}

test('an account is added by keyboard alone, with password and code', async () => {
  const shell = steam();
  const page = await stage.openWindow(shell);
  await page.locator('::-p-text(Add your first account)').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('north');
  await page.keyboard.press('Tab');
  await page.keyboard.type('secret');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.guard-code:focus');
  expect(await seriousFaults(page)).toEqual([]);
  await page.keyboard.type('ab-12 3');
  shell.answer({ 'accounts.list': () => [accountEntry('north')] });
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(shell.sent('auth.guard')).toMatchObject([{ code: 'AB123' }]);
});

test('Escape leaves the card, and a press beside it does not', async () => {
  const page = await stage.openWindow(steam());
  await page.locator('::-p-text(Add your first account)').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.mouse.click(1200, 700);
  await page.keyboard.type('n');
  expect(await page.$eval('input:focus', (field) => (field as HTMLInputElement).value)).toBe('n');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector('::-p-text(Add your first account):focus');
});
