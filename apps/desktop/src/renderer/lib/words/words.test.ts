import { expect, test } from 'vitest';
import { realToNorm, wearTier } from './items.ts';
import { ORDER_STATE, stateLabel, worstTone } from './states.ts';
import { avatarHue, humanize, initials, plural } from './text.ts';
import { busyKeysFromWork, isFailedWork, isOpenWork, itemIsBusy } from './work.ts';

test.each([
  ['ENDED_LOST', 'Lost', 'warn'],
  ['ENDED_SOMETHING_NEW', 'Ended something new', 'neutral'],
  ['toString', 'To string', 'neutral'],
  [null, 'Unknown', 'quiet'],
])('the order state %s reads "%s"', (code, label, tone) => {
  expect(stateLabel(ORDER_STATE, code)).toMatchObject({ label, tone });
});

test.each([
  ['LISTING_STATUS', 'Listing status'],
  ['walletMinimumCents', 'Wallet minimum cents'],
  ['', ''],
])('the code "%s" is readable as "%s"', (code, words) => {
  expect(humanize(code)).toBe(words);
});

test.each([
  ['steam_user', 'SU'],
  ['Ab', 'AB'],
  ['gregor', 'GR'],
  ['...', '?'],
])('the avatar of "%s" shows its initials', (name, letters) => {
  expect(initials(name)).toBe(letters);
});

test('an avatar keeps its hue, also beyond the basic characters', () => {
  expect(avatarHue('ab')).toBe((97 * 31 + 98) % 360);
  expect(avatarHue('😀')).toBe(0xd83d % 360);
});

test('a count carries its noun', () => {
  expect([plural(1, 'item'), plural(2, 'match', 'matches')]).toEqual(['1 item', '2 matches']);
  expect(plural(1500, 'item')).toBe(`${(1500).toLocaleString()} items`);
});

test('work that something holds up has not failed', () => {
  const blocked = { memberState: 'BLOCKED' };
  expect([isOpenWork(blocked), isFailedWork(blocked)]).toEqual([true, false]);
});

test('an item is busy by its own id or its stack, and ended work keeps nothing busy', () => {
  const keys = busyKeysFromWork([
    { accountId: 'a', memberState: 'QUEUED', localId: 'one', stackKey: 'stack' },
    { accountId: 'a', memberState: 'DONE', localId: 'two' },
  ]);
  expect(itemIsBusy(keys, { accountId: 'a', localId: 'other', stackKey: 'stack' })).toBe(true);
  expect(itemIsBusy(keys, { accountId: 'a', localId: 'two', stackKey: '' })).toBe(false);
  expect(itemIsBusy(keys, { accountId: 'b', localId: 'one' })).toBe(false);
});

test('the worst connection speaks for all accounts', () => {
  expect(worstTone([{ tone: 'live' }, { tone: 'blocked' }, { tone: 'partial' }])).toBe('blocked');
  expect(worstTone([])).toBe('live');
});

test('wear tiers begin at their lower bound', () => {
  expect([0.0699, 0.07, 1, 1.01].map((float) => wearTier(float)?.code)).toEqual([
    'FN',
    'MW',
    'BS',
    undefined,
  ]);
});

test('a float has a place within its skin only where the skin has a range', () => {
  const range = { minFloat: 0.2, maxFloat: 0.6 };
  expect(realToNorm(0.3, range)).toBeCloseTo(0.25);
  expect([realToNorm(0.1, range), realToNorm(0.9, range)]).toEqual([0, 1]);
  expect(realToNorm(0.3, { minFloat: 0.3, maxFloat: 0.3 })).toBeNull();
  expect(realToNorm(null, range)).toBeNull();
});
