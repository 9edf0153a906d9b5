import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CsfloatKinds } from './csfloat-kinds.ts';
import { CSFLOAT_SCHEMA as schema } from './testing.ts';

const MINUTE_MS = 60_000;

let folder: string;
let nowMs: number;
let answer: () => Response | Promise<Response>;
let fetches: number;

const openKinds = async () => {
  const kinds = new CsfloatKinds({
    folder,
    now: () => new Date(nowMs),
    async fetch() {
      fetches += 1;
      return answer();
    },
  });
  await kinds.open();
  return kinds;
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kestrova-kinds-'));
  nowMs = Date.parse('2026-03-01T10:00:00Z');
  answer = () => Response.json(schema);
  fetches = 0;
});
afterEach(() => rmSync(folder, { recursive: true }));

test.each<[string, string, string | null, string | null]>([
  ['AK-47 | Redline', '7:282:9:', 'supported', 'gun'],
  ['AK-47 | Unheard', '7:999:4:', 'unsupported', 'gun'],
  ['AK-47', '7::4:', 'supported', 'gun'],
  ['Desert Eagle', '1::4:', 'unsupported', 'gun'],
  ['★ Karambit | Fade', '507:38:3:81=0', 'supported', 'knife'],
  ['★ Sport Gloves | Arid', '5030:10006:3:', 'supported', 'gloves'],
  ['a painted thing CSFloat does not list', '900:1:4:', 'unsupported', 'other'],
  ['Sticker | Shooter', '1209::4:113=123', 'supported', 'sticker'],
  ['a sticker without a number', '1209::4:', null, 'sticker'],
  ['Patch | Bravo', '4609::4:113=124', 'unsupported', 'patch'],
  ['Charm | Big Kev', '1355::4:299=5', 'supported', 'charm'],
  ['a charm with a highlight', '1355::12:299=6,314=2', 'supported', 'highlight-charm'],
  ['a music kit', '1314::4:166=4', 'unsupported', 'music-kit'],
  ['an agent', '4613::4:', 'supported', 'agent'],
  ['Cologne 2014 Souvenir Package', '4001::4:', 'supported', 'souvenir-package'],
  ['Operation Bravo Case', '4002::4:', 'supported', 'container'],
  ['Dust II Pin', '6001::4:', 'supported', 'collectible'],
  ['Name Tag', '1200::4:', 'unsupported', 'other'],
  ['no key', 'abc', null, null],
  ['half a key', '1:2:3', null, null],
])('%s: %s is %s and a %s', async (name, key, support, itemClass) => {
  const kinds = await openKinds();
  expect([kinds.support(key), kinds.itemClass(key, name)]).toEqual([null, null]);
  await kinds.refresh();
  expect([kinds.support(key), kinds.itemClass(key, name)]).toEqual([support, itemClass]);
});

test('the list is fetched every four hours, once for all who ask, and survives a restart', async () => {
  const kinds = await openKinds();
  const fetchedAt = '2026-03-01T10:00:00.000Z';
  const applied = { kind: 'applied', fetchedAt };
  expect(await Promise.all([kinds.refresh(), kinds.refresh()])).toEqual([applied, applied]);
  nowMs += 239 * MINUTE_MS;
  const restarted = await openKinds();
  expect(await restarted.refresh()).toEqual({ kind: 'current', fetchedAt });
  expect(fetches).toBe(1);
  nowMs += MINUTE_MS;
  expect(await restarted.refresh()).toMatchObject({ kind: 'applied' });
  // The clock had been hours ahead.
  nowMs -= 300 * MINUTE_MS;
  expect(await restarted.refresh()).toMatchObject({ kind: 'applied' });
});

test.each<[string, () => Response]>([
  ['HTTP 429', () => new Response('', { status: 429 })],
  ['redirected with 301', () => Response.redirect('https://example.com', 301)],
  ['csfloat schema: the body is not an object', () => Response.json([])],
  ['csfloat schema: no weapons map', () => Response.json({ ...schema, weapons: [] })],
  ['csfloat schema: no music_kits map', () => Response.json({ ...schema, music_kits: undefined })],
  ['csfloat schema: weapons is empty', () => Response.json({ ...schema, weapons: {}, agents: {} })],
  ['csfloat schema: agents is empty', () => Response.json({ ...schema, agents: {} })],
])('the last list stands when CSFloat answers with "%s"', async (detail, fault) => {
  const kinds = await openKinds();
  await kinds.refresh();
  answer = fault;
  expect(await kinds.refresh(true)).toEqual({ kind: 'unreachable', detail });
  expect(kinds.support('7:282:4:')).toBe('supported');
});
