import { expect, test } from 'vitest';
import { parsePurgeSwitch, purgeSwitch, readMessageToShell } from './engine-process.ts';

test.each([
  ['--purge=remove:anna', { mode: 'remove', accountId: 'anna' }],
  ['--purge=reset:', undefined],
  ['--purge=erase:anna', undefined],
  ['--purge=remove', undefined],
  ['trading.sqlite', undefined],
])('%s asks to clear %o', (argument, purge) => {
  expect(parsePurgeSwitch(['trading.sqlite', argument])).toEqual(purge);
});

test('a starting engine reads the switch its shell wrote', () => {
  const purge = { mode: 'reset', accountId: 'a:b' } as const;
  expect(parsePurgeSwitch([purgeSwitch(purge)])).toEqual(purge);
});

test('what a message leaves out gets its usual value, and a strange message is none', () => {
  expect(readMessageToShell({ kind: 'fatal' })).toMatchObject({
    reason: 'The Engine Runtime could not open the trading record.',
  });
  const checkout = { kind: 'checkout-request', id: 1, accountId: 'a', txnId: '2', url: 'u' };
  expect(readMessageToShell({ ...checkout, timeoutMs: 0, cookies: 'a=b' })).toMatchObject({
    timeoutMs: 600_000,
    cookies: [],
  });
  expect(readMessageToShell({ kind: 'weather' })).toBeUndefined();
});
