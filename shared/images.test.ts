import { expect, test } from 'vitest';
import {
  AVATAR_IMAGE_HOST,
  cachedImageUrl,
  ECON_IMAGE_HOST,
  EMBLEM_HOST,
  IMAGE_SIZES,
  imageUrl,
  parseCachedImageUrl,
  resizedImageUrl,
  STEAM_CDN_HOST,
  steamProfileUrl,
} from './images.ts';

const HASH = 'ab'.repeat(20);
const EMBLEM = `https://${EMBLEM_HOST}/free/v1/catalogue/emblems/${'0f'.repeat(32)}.svg`;
const ICON = `https://${STEAM_CDN_HOST}/apps/730/icons/econ/weapon_ak47.png`;
const ECON = `econ:${'x'.repeat(256)}`;

test.each([
  [
    'an avatar, small',
    `avatar:${HASH.toUpperCase()}`,
    64,
    `${AVATAR_IMAGE_HOST}/${HASH}_medium.jpg`,
  ],
  ['an avatar, large', `avatar:${HASH}`, 96, `${AVATAR_IMAGE_HOST}/${HASH}_full.jpg`],
  ['an economy image', ECON, 256, `${ECON_IMAGE_HOST}/economy/image/${'x'.repeat(256)}/256fx256f`],
  ['an icon of the game', ICON, 512, ICON.slice(8)],
  ['an emblem of the maker', EMBLEM, 128, EMBLEM.slice(8)],
])('%s is downloaded from its host', (_name, ref, size, address) => {
  expect(imageUrl(ref, size)).toBe(`https://${address}`);
});

test.each([
  ['nothing', ''],
  ['a short identifier', `econ:${'x'.repeat(15)}`],
  ['an identifier that climbs', `econ:../../${'x'.repeat(16)}`],
  ['a short hash', 'avatar:abc'],
  ['plain http', ICON.replace('https:', 'http:')],
  ['another host', 'https://example.com/economy/image/a'],
  ['a host that only begins like ours', ICON.replace(STEAM_CDN_HOST, `${STEAM_CDN_HOST}.example`)],
  ['a query', `${ICON}?size=1`],
  ['a fragment', `${ICON}#a`],
  ['a port', ICON.replace(STEAM_CDN_HOST, `${STEAM_CDN_HOST}:8443`)],
  ['a user', ICON.replace('https://', 'https://someone@')],
  ['a way up', `https://${STEAM_CDN_HOST}/apps/730/icons/../../440/icons/a.png`],
  ['another game', ICON.replace('/730/', '/440/')],
  ['an emblem under a name of its own', EMBLEM.replace('0f0f', 'name')],
])('%s is no picture', (_name, ref) => {
  expect(imageUrl(ref)).toBeNull();
  expect(cachedImageUrl(ref)).toBeNull();
});

test('a cached URL leads back to its picture at every size', () => {
  for (const ref of [`avatar:${HASH}`, ECON, ICON, EMBLEM]) {
    for (const size of IMAGE_SIZES) {
      const cached = cachedImageUrl(ref, size)!;
      expect(parseCachedImageUrl(cached)).toEqual({ ref, size, upstream: imageUrl(ref, size) });
      expect(resizedImageUrl(cached, 512)).toBe(cachedImageUrl(ref, 512));
    }
  }
});

test.each([
  ['a size we do not keep', `kv-image://avatar/${HASH}/100`],
  ['capitals in the scheme', `KV-image://avatar/${HASH}/64`],
  ['a foreign host', 'kv-image://cdn/example.com/economy/image/a/64'],
  ['something after the size', `kv-image://avatar/${HASH}/64?a`],
])('a cached URL with %s is refused', (_name, url) => {
  expect(parseCachedImageUrl(url)).toBeNull();
  expect(resizedImageUrl(url, 64)).toBeNull();
});

test('a size may carry a leading zero', () => {
  expect(parseCachedImageUrl(`kv-image://avatar/${HASH}/064`)?.size).toBe(64);
});

test('a profile needs a whole SteamID64', () => {
  expect(() => steamProfileUrl('7656119796028793')).toThrow(
    'A Steam profile is addressed by a SteamID64',
  );
});
