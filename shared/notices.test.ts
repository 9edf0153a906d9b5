import { expect, test } from 'vitest';
import { asChangeNotification } from './notices.ts';

const notice = { kind: 'changed', accountId: 'anna', surfaces: ['gc-inventory'], at: 'now' };

test('a notice is handed on with its own four fields only', () => {
  expect(asChangeNotification({ ...notice, rows: [1] })).toEqual(notice);
  const full = { ...notice, surfaces: Array(16).fill('wallet') };
  expect(asChangeNotification(full)).toEqual(full);
});

test.each([
  ['another kind', { ...notice, kind: 'ready' }],
  ['an empty account', { ...notice, accountId: '' }],
  ['an empty surface', { ...notice, surfaces: ['wallet', ''] }],
  ['17 surfaces', { ...notice, surfaces: Array(17).fill('wallet') }],
  ['surfaces that are no list', { ...notice, surfaces: 'wallet' }],
  ['no time', { ...notice, at: undefined }],
  ['no record', null],
])('a payload with %s is dropped', (_fault, payload) => {
  expect(asChangeNotification(payload)).toBeUndefined();
});
