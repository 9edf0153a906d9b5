import { expect, test } from 'vitest';
import {
  buyOrderAdmissionPolicy,
  commitmentCapCents,
  defaultBuyOrderAdmission,
} from './admission.ts';

test('an admission policy bounds what buy orders may commit', () => {
  const policy = { multiple: 2, safety: 0.5, reserveCents: 1000, maxOpenOrders: 10 };
  expect(
    commitmentCapCents(
      10_000,
      buyOrderAdmissionPolicy(() => policy, 'anna'),
    ),
  ).toBe(9000);
  expect(commitmentCapCents(500, policy)).toBe(0);
  expect(buyOrderAdmissionPolicy(undefined, 'anna')).toBe(defaultBuyOrderAdmission);
  for (const wrong of [{ safety: 0 }, { safety: 1.1 }, { multiple: 0.9 }, { reserveCents: -1 }]) {
    expect(() => buyOrderAdmissionPolicy(() => ({ ...policy, ...wrong }), 'anna')).toThrow(
      'needs a multiple of at least 1',
    );
  }
});
