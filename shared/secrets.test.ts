import { expect, test } from 'vitest';
import { errorText } from './errors.ts';
import { maskSecrets, withoutSecrets } from './secrets.ts';

const jwt = 'eyAidHlwIjogIkpXVCIgfQ.eyAic3ViIjogIjc2NTYi.c2ln-bmF0dXJl';

test('an answer is kept without what opens the account', () => {
  const raw = {
    status: 200,
    headers: { 'set-cookie': 'sessionid=abc' },
    body: {
      data: { eResult: 1, nPrice: 120 },
      confirmation: { confirmation_id: '99' },
      trade_offer_access_token: 'Ab3_x',
      links: ['https://steamcommunity.com/tradeoffer/new/?partner=1&token=Ab3_x&for=730'],
    },
  };
  expect(withoutSecrets(raw)).toEqual({
    status: 200,
    body: {
      data: { eResult: 1, nPrice: 120 },
      confirmation: { confirmation_id: '99' },
      links: ['https://steamcommunity.com/tradeoffer/new/?partner=1&token=…&for=730'],
    },
  });
});

test.each([
  [`GET /x?access_token=${jwt} failed: HTTP 500`, 'GET /x?access_token=… failed: HTTP 500'],
  ['Cookie: steamLoginSecure=1%7C%7Cabc; sessionid=9\nHost: a', 'Cookie: …\nHost: a'],
  [`steamLoginSecure=1%7C%7C${jwt}; x=1`, 'steamLoginSecure=…; x=1'],
  [`refused ${jwt}`, 'refused …'],
  ['{"access_token":"Ab3_x","state":2}', '{"access_token":"…","state":2}'],
  ["{ apiKey: 'Ab3_x', password: 'a b' }", "{ apiKey: '…', password: '…' }"],
  ['Unexpected token < in JSON at position 0', 'Unexpected token < in JSON at position 0'],
  ['mylistings failed: HTTP 429', 'mylistings failed: HTTP 429'],
])('%s', (message, stored) => {
  expect(errorText(new Error(message))).toBe(stored);
});

test.each([' ', 'ey-', 'steam', 'token', '"', 'cookie: '])(
  'a long run of "%s" costs no more than its length',
  // A busy machine can slow all tries of one text down; a fault would show each time.
  { retry: 3 },
  (piece) => {
    const cost = (texts: number) => {
      const text = `${piece.repeat(30_000 / texts / piece.length)}=x`;
      const tries = Array.from({ length: 9 }, () => {
        const start = performance.now();
        for (let masked = 0; masked < texts; masked += 1) maskSecrets(text);
        return performance.now() - start;
      });
      return Math.min(...tries);
    };
    // As much text in one piece as in a hundred; a hundred times the work would be the fault.
    expect(cost(1) / cost(100)).toBeLessThan(10);
  },
);
