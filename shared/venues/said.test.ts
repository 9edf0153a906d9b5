import { expect, test } from 'vitest';
import { closingWith, plainWords } from './said.ts';

test.each([
  ['Try again later. (26)', 'Try again later. (26)'],
  ['Not now.<br><br>You &amp; &quot;it&quot;\n wait', 'Not now. You & "it" wait'],
  ['<br>', undefined],
  [26, undefined],
  ['x'.repeat(300), `${'x'.repeat(199)}…`],
])('%j is read as %j', (words, plain) => {
  expect(plainWords(words)).toBe(plain);
});

test('a reason closes with what the venue said, once', () => {
  const closed = 'Steam never showed the listing. It had answered: "No."';
  expect(closingWith('Steam never showed the listing', 'No.')).toBe(closed);
  expect(closingWith(closed, 'No.')).toBe(closed);
  expect(closingWith('Steam never showed the listing', null)).toBe(
    'Steam never showed the listing',
  );
});
