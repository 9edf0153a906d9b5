import { beforeEach, expect, test } from 'vitest';
import type { TestContext } from '#engine/kernel/testing/context.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { answerAfter, openSessions, openSteamContext } from '#sandbox/steam/testing.ts';
import type { SteamWorld } from '#sandbox/steam/world.ts';
import type { QrLoginChallenge } from '#shared/answers/accounts.ts';
import type { SessionSupervisor } from './supervisor.ts';

// What a person is told of an account, from Steam's end of the line to the supervisor's answer.

let context: TestContext;
let world: SteamWorld;
let sessions: SessionSupervisor;

beforeEach(() => {
  const opened = openSteamContext(steamAccount('anna', 1));
  context = opened;
  world = opened.world;
  world.accounts.set('ben', steamAccount('ben', 2));
  sessions = openSessions(context);
});

const after = <Value>(ms: number, answer: Promise<Value>) => answerAfter(context.clock, ms, answer);

async function approvedQrCode(accountName: string, onlyId?: string): Promise<string> {
  const challenge = (await after(1000, sessions.beginQrLogin(onlyId))) as QrLoginChallenge;
  world.approve(accountName, challenge.challengeUrl);
  await context.clock.forward(10_000);
  return challenge.sessionHandle;
}

test.each([
  ['in the game', true, 'never'],
  ['without the game', false, 'never'],
  ['kept out of the game', true, 'before'],
  ['driven out of the game', true, 'after'],
])('an account %s is told that its sign-in was taken back', async (_how, cs2, elsewhere) => {
  if (elsewhere === 'before') world.playElsewhere('anna', 570);
  await after(60_000, sessions.connect('anna', { cs2 }));
  if (elsewhere === 'after') world.playElsewhere('anna', 570);
  world.revokeSignIns('anna');
  await context.clock.forward(15_000);
  expect(await sessions.connection('anna')).toMatchObject({
    phase: 'EXPIRED',
    lastError: 'Steam rejected the stored client refresh token for anna: it was revoked',
  });

  world.playElsewhere('anna', null);
  await sessions.pollQrLogin(await approvedQrCode('anna'));
  expect(await after(5000, sessions.connect('anna'))).toMatchObject({
    phase: 'CONNECTED',
    lastError: null,
  });
});

test.each([
  ['a stranger leaves nothing', 'ben', false, false],
  ['an account of the desk stays signed in', 'anna', false, true],
  ['an account that the window has heard of stays signed in', 'ben', true, true],
])('cancelled after the phone said yes, %s', async (_what, accountName, heard, stays) => {
  const sessionHandle = await approvedQrCode(accountName);
  if (heard) await sessions.pollQrLogin(sessionHandle);
  await after(1000, sessions.cancelLogin(sessionHandle));
  expect(await context.ports.auth.hasStoredCredential(accountName)).toBe(stays);
  expect(world.linesOf(accountName)).toHaveLength(stays ? 1 : 0);
});

test('a code for one account signs in nobody else, and says whose phone it was', async () => {
  const byBen = await approvedQrCode('ben', 'anna');
  const answer = { kind: 'other-phone', accountName: 'ben' };
  expect(await sessions.pollQrLogin(byBen)).toEqual(answer);
  expect(await sessions.pollQrLogin(byBen)).toEqual(answer);
  expect(context.database.account('ben')).toBeUndefined();
  expect(await context.ports.auth.hasStoredCredential('ben')).toBe(false);
  expect(world.linesOf('ben')).toHaveLength(0);
  const byAnna = await approvedQrCode('anna', 'anna');
  expect(await sessions.pollQrLogin(byAnna)).toMatchObject({
    kind: 'confirmed',
    accountId: 'anna',
  });
});
