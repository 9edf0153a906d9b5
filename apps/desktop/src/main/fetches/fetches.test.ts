/*
 * Checks the guards that guardedFetches puts before each kind of request, with a fake send that
 * records what would have gone out and answers with an empty JSON object. One table lists
 * addresses that must be refused, the other addresses that must pass, with the User-Agent and
 * redirect mode they leave with. Both tables share the `sent` array, which is emptied before each
 * test.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  CATALOGUE_HOST,
  CSFLOAT_SCHEMA_URL,
  MEMBER_ORIGIN,
  RELEASE_POLICY_URL,
  STEAM_MARKET_HOST,
} from '#shared/hosts.ts';
import { ECON_IMAGE_HOST } from '#shared/images.ts';
import { guardedFetches, type ShellFetches, userAgent } from './fetches.ts';

interface Sent {
  url: string;
  userAgent: string | null;
  redirect: RequestInit['redirect'];
}

let sent: Sent[];
/**
 * The callback looks up `sent` when a request is made, so one set of fetches serves all tests
 * although the array is replaced each time.
 */
const fetches = guardedFetches(async (url, options = {}) => {
  const { headers, redirect } = options;
  sent.push({ url, userAgent: new Headers(headers).get('User-Agent'), redirect });
  return new Response('{}');
});

beforeEach(() => {
  sent = [];
});

const API = `https://${CATALOGUE_HOST}`;
const STEAM = `https://${STEAM_MARKET_HOST}`;

// Most rows differ from a permitted address in one respect: an added query, plain http, a longer
// host name. The `..` row shows that the path is checked after it is resolved, as
// /member/v1/../v2/a becomes /member/v2/a.
test.each<[keyof ShellFetches, string, string]>([
  [
    'releasePolicyFetch',
    `${RELEASE_POLICY_URL}?a=1`,
    `release policy: refused ${RELEASE_POLICY_URL}?a=1`,
  ],
  ['catalogueFetch', `http://${CATALOGUE_HOST}/free`, `catalogue: refused ${CATALOGUE_HOST}`],
  ['catalogueFetch', `${API}.evil.example/`, `catalogue: refused ${CATALOGUE_HOST}.evil.example`],
  [
    'csfloatSchemaFetch',
    `${CSFLOAT_SCHEMA_URL}/x`,
    `csfloat schema: refused ${CSFLOAT_SCHEMA_URL}/x`,
  ],
  [
    'marketFetch',
    `http://${STEAM_MARKET_HOST}/`,
    `market-data: refused http://${STEAM_MARKET_HOST}`,
  ],
  ['marketFetch', 'https://example.com/', 'market-data: refused example.com'],
  [
    'memberFetch',
    `${API}/free/v1/fx-rates.json`,
    `member: refused ${CATALOGUE_HOST}/free/v1/fx-rates.json`,
  ],
  ['memberFetch', `${API}/member/v1/../v2/a`, `member: refused ${CATALOGUE_HOST}/member/v2/a`],
  ['memberAccountFetch', `${API}/api/desktop/me`, `kestrova account: refused ${CATALOGUE_HOST}`],
  ['fetchImage', 'https://example.com/a.png', 'image: refused example.com'],
  ['fetchImage', `http://${ECON_IMAGE_HOST}/a.png`, `image: refused ${ECON_IMAGE_HOST}`],
])('%s of %s never leaves the computer', async (name, url, refusal) => {
  await expect(fetches[name](url)).rejects.toThrow(refusal);
  // The error alone would not show that it was thrown before anything was sent.
  expect(sent).toEqual([]);
});

test.each<[keyof ShellFetches, string, string | null, RequestInit['redirect']]>([
  ['releasePolicyFetch', RELEASE_POLICY_URL, 'caller', undefined],
  ['catalogueFetch', `${API}/free/v1/catalogue/en/index.json`, userAgent(), undefined],
  ['csfloatSchemaFetch', CSFLOAT_SCHEMA_URL, 'caller', undefined],
  ['marketFetch', `${API}/free/v1/fx-rates.json`, userAgent(), undefined],
  ['marketFetch', `${STEAM}/market/orderbook`, 'caller', 'error'],
  ['memberFetch', `${API}/member/v1/steam/prices.json`, userAgent(), 'error'],
  ['memberAccountFetch', `${MEMBER_ORIGIN}/api/desktop/me`, userAgent(), undefined],
  ['fetchImage', `https://${ECON_IMAGE_HOST}/economy/image/a`, 'caller', 'manual'],
])('%s sends a request for %s under the right name', async (name, url, agent, redirect) => {
  // The name is given in lower case, so a guard that sets its own User-Agent has to replace this
  // one, not add a second.
  await fetches[name](url, { headers: { 'user-agent': 'caller' } });
  expect(sent).toEqual([{ url, userAgent: agent, redirect }]);
});

test('the user agent names version, platform and processor', () => {
  // The version is written out here, so a change of APP_VERSION has to be made in this test too.
  expect(userAgent()).toBe(`Kestrova-Desktop/0.2.4 (${process.platform}; ${process.arch})`);
});
