import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { accountEntry } from '../testing/fixtures.ts';
import { StandIn } from '../testing/stand-in.ts';
import { DesktopBridgeUnavailableError } from './bridge.ts';
import { ResponseDeadlineError } from './deadline.ts';
import { engine, invoke, launchConnect, listAccountsWhenReady } from './engine.ts';
import { sentenceOf } from './sentence.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function openPage(shell?: StandIn): void {
  vi.stubGlobal('window', { trading: shell });
}

test('without a bridge every command says so, and a subscription can still be ended', async () => {
  openPage();
  await expect(invoke({ type: 'accounts.list' })).rejects.toThrow(DesktopBridgeUnavailableError);
  expect(() => engine.subscribeToChanges(() => {})()).not.toThrow();
});

test('a failure reaches people without the words of the channel', async () => {
  const shell = new StandIn();
  shell.fail('accounts.list', 'The engine is not running');
  openPage(shell);
  const failure = await engine.listAccounts().catch(sentenceOf);
  expect(failure).toBe('The engine is not running');
});

test('accounts go out in groups of 32 and come back as one list', async () => {
  const shell = new StandIn({
    'refresh.status': ({ accountIds }) =>
      accountIds.map((accountId) => ({ accountId, tier: 'ACTIVE', running: true, scopes: [] })),
    'refresh.now': ({ accountIds }) => Object.fromEntries(accountIds.map((id) => [id, ['x']])),
  });
  openPage(shell);
  const accountIds = Array.from({ length: 70 }, (_, index) => `account-${index}`);

  const rows = await engine.readRefreshStatus(accountIds);
  expect(rows.map((row) => row.accountId)).toEqual(accountIds);
  expect(shell.sent('refresh.status').map((sent) => sent.accountIds.length)).toEqual([32, 32, 6]);
  expect(Object.keys(await engine.refreshNow(accountIds))).toEqual(accountIds);
});

test('"cs2" and the scope travel only as far as they were said', async () => {
  const shell = new StandIn({
    'refresh.scope': ({ accountIds }) => ({ kind: 'scoped', accountIds }),
  });
  openPage(shell);
  await engine.connectAccount('north').catch(() => {});
  await engine.connectAccount('north', { cs2: false }).catch(() => {});
  await engine.setRefreshScope(null);
  expect(shell.commands).toStrictEqual([
    { type: 'session.connect', accountId: 'north' },
    { type: 'session.connect', accountId: 'north', cs2: false },
    { type: 'refresh.scope', accountIds: [] },
  ]);
});

test.each([
  [undefined, {}],
  [{ signIn: true, cs2: false }, { cs2: false }],
  [{ signIn: false, cs2: true }, null],
])('launch choices %o connect with %o', (launch, options) => {
  expect(launchConnect({ accounts: launch ? { north: launch } : {} }, 'north')).toEqual(options);
});

test('a sign-in that Steam leaves open ends after 90 seconds, a connect does not', async () => {
  const shell = new StandIn();
  shell.delay('auth.beginQr', 200_000);
  shell.delay('session.connect', 200_000);
  openPage(shell);
  const signIn = engine.beginQrLogin().catch((error) => error);
  const connected = vi.fn();
  engine
    .connectAccount('north')
    .finally(connected)
    .catch(() => {});
  await vi.advanceTimersByTimeAsync(90_000);
  expect(await signIn).toBeInstanceOf(ResponseDeadlineError);
  expect(connected).not.toHaveBeenCalled();
});

test('the account list is asked for until the engine is there, or until nobody wants it', async () => {
  const shell = new StandIn({ 'accounts.list': () => [accountEntry('north')] });
  shell.fail('accounts.list', 'The engine is not running', 2);
  openPage(shell);
  const list = listAccountsWhenReady();
  await vi.advanceTimersByTimeAsync(500);
  expect(await list).toHaveLength(1);
  expect(shell.sent('accounts.list')).toHaveLength(3);

  expect(await listAccountsWhenReady(40, 250, () => false)).toEqual([]);
  await expect(listAccountsWhenReady(0)).rejects.toThrow('never asked for the account list');
  expect(shell.sent('accounts.list')).toHaveLength(3);
});
