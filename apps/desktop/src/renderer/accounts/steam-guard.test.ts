import { expect, test } from 'vitest';
import {
  guardCodeIssue,
  isGuardCodeSendable,
  normaliseGuardCode,
  secondsUntilCodeRotation,
} from './steam-guard.ts';

test.each([
  ['k7-q 4xw', 'K7Q4XW', null, true],
  ['', '', null, false],
  ['a1b', 'A1B', 'Guard codes are five characters.', false],
  ['a1b2!', 'A1B2!', 'Guard codes are letters and digits only.', false],
  ['abcdefghijklmn', 'ABCDEFGHIJ', null, true],
])('the typed code "%s" reads %s', (typed, code, issue, sendable) => {
  expect(normaliseGuardCode(typed)).toBe(code);
  expect(guardCodeIssue(typed)).toBe(issue);
  expect(isGuardCodeSendable(typed)).toBe(sendable);
});

test('a code that has just begun lasts 30 seconds', () => {
  expect(secondsUntilCodeRotation(60_000)).toBe(30);
  expect(secondsUntilCodeRotation(89_999)).toBe(1);
});
