import { expect, test } from 'vitest';
import { noon } from '../testing.ts';
import {
  priceChangeIntervalRefusal,
  readPriceChangeAnswer,
  storedConfirmation,
} from './price-changes.ts';

test.each([
  ['steam', '2026-03-01T12:00:00.000Z', 1050, null],
  ['steam', '2026-03-01T12:00:00.001Z', 1050, '2026-03-02T12:00:00.001Z'],
  ['steam', '2026-03-02T06:00:00.000Z', 1100, null],
  ['steam', '2026-03-02T05:00:00.000Z', 1100, null],
  ['steam', '2026-03-02T05:00:00.000Z', 1099, '2026-03-03T05:00:00.000Z'],
  ['csfloat', '2026-03-02T06:30:00.000Z', 1040, '2026-03-02T12:30:00.000Z'],
  ['csfloat', '2026-03-02T11:00:00.000Z', 950, null],
  ['csfloat', '2026-03-03T11:00:00.000Z', 1040, null],
] as const)('on %s, changed at %s, a price of 1000 may become %i', (venue, last, cents, next) => {
  const change = {
    venue,
    lastChangedAt: last,
    currentCents: 1000,
    requestedCents: cents,
    now: noon,
  };
  const refusal = priceChangeIntervalRefusal({ ...change, forced: false, inPlace: false });
  expect(refusal).toBe(
    next &&
      `The price of this listing last changed at ${last}; the next change is allowed at ${next}`,
  );
  expect(priceChangeIntervalRefusal({ ...change, forced: true, inPlace: false })).toBeNull();
});

test.each([
  [1, { venueCode: 1 }],
  [
    { eResult: 1, eUpdateResult: 84, csecCooldown: 30 },
    { venueCode: 84, cooldownSeconds: 30 },
  ],
  [
    { eResult: 2, eUpdateResult: 84, nPrice: 120 },
    { venueCode: 2, priceReceiveCents: 120 },
  ],
  [{ bRequiresConfirmation: true, eConfirmationMethod: 2 }, { confirmation: 'phone' }],
  [{ bRequiresConfirmation: 1 }, { confirmation: 'email' }],
  [undefined, {}],
])('Steam answers %o', (data, said) => {
  const silent = {
    venueCode: null,
    priceReceiveCents: null,
    confirmation: null,
    cooldownSeconds: null,
  };
  const raw = { status: 200, body: { data } };
  expect(readPriceChangeAnswer(raw)).toEqual({ ...silent, ...said });
  expect(storedConfirmation(JSON.stringify(raw))).toBe(
    'confirmation' in said ? said.confirmation : null,
  );
});

test('an answer that nobody can read asks for nothing', () => {
  expect([storedConfirmation(null), storedConfirmation('<html>')]).toEqual([null, null]);
});
