import { CATALOGUE_HOST, STEAM_MARKET_HOST } from './hosts.ts';

export const ECON_IMAGE_HOST = 'community.akamai.steamstatic.com';
export const STEAM_CDN_HOST = 'cdn.steamstatic.com';
export const AVATAR_IMAGE_HOST = 'avatars.steamstatic.com';
export const EMBLEM_HOST = CATALOGUE_HOST;

export const IMAGE_HOSTS: readonly string[] = [
  ECON_IMAGE_HOST,
  STEAM_CDN_HOST,
  AVATAR_IMAGE_HOST,
  EMBLEM_HOST,
];

const IMAGE_SCHEME = 'kv-image';
export const IMAGE_SIZES = [64, 96, 128, 256, 512] as const;
type ImageSize = (typeof IMAGE_SIZES)[number];

const ECON_PREFIX = 'econ:';
const AVATAR_PREFIX = 'avatar:';
const ECON_IDENTIFIER = /^[A-Za-z0-9_-]{16,256}$/;
const AVATAR_HASH = /^[0-9a-f]{40}$/;

const ECON_PATH = /^\/(?:economy\/image|apps\/730\/icons)\//;
const PATHS: Readonly<Record<string, RegExp>> = {
  [ECON_IMAGE_HOST]: ECON_PATH,
  [STEAM_CDN_HOST]: ECON_PATH,
  [AVATAR_IMAGE_HOST]: /^\/[0-9a-f]{40}(?:_medium|_full)?\.jpg$/,
  [EMBLEM_HOST]: /^\/free\/v1\/catalogue\/emblems\/[0-9a-f]{64}\.(?:png|svg)$/,
};
const PLAIN_PATH = /^[A-Za-z0-9._\-/]+$/;

const CACHED_URL = /^kv-image:\/\/(econ|avatar|cdn)\/([A-Za-z0-9._\-/]+)\/(\d{2,3})$/;

/** The address a picture is downloaded from, or null when the text names no picture we accept. */
export function imageUrl(ref: string | null | undefined, size: number = 128): string | null {
  if (!ref) return null;
  if (ref.startsWith(AVATAR_PREFIX)) {
    const hash = ref.slice(AVATAR_PREFIX.length).toLowerCase();
    if (!AVATAR_HASH.test(hash)) return null;
    return `https://${AVATAR_IMAGE_HOST}/${hash}${size >= 96 ? '_full' : '_medium'}.jpg`;
  }
  if (ref.startsWith(ECON_PREFIX)) {
    const identifier = ref.slice(ECON_PREFIX.length);
    if (!ECON_IDENTIFIER.test(identifier)) return null;
    return `https://${ECON_IMAGE_HOST}/economy/image/${identifier}/${size}fx${size}f`;
  }
  return plainImageUrl(ref);
}

export function isLoadableImageRef(value: unknown): value is string {
  return typeof value === 'string' && imageUrl(value) !== null;
}

function plainImageUrl(ref: string): string | null {
  if (!ref.startsWith('https://') || ref.includes('..') || !URL.canParse(ref)) return null;
  const url = new URL(ref);
  if (url.protocol !== 'https:' || !IMAGE_HOSTS.includes(url.hostname)) return null;
  if (url.search || url.hash || url.username || url.password || url.port) return null;
  if (!PATHS[url.hostname]?.test(url.pathname) || !PLAIN_PATH.test(url.pathname)) return null;
  return url.origin + url.pathname;
}

/** The URL under which the window shows a picture; the shell answers it from its image store. */
export function cachedImageUrl(
  ref: string | null | undefined,
  size: ImageSize = 128,
): string | null {
  const upstream = imageUrl(ref, size);
  if (!ref || !upstream) return null;
  if (ref.startsWith(AVATAR_PREFIX)) {
    return `${IMAGE_SCHEME}://avatar/${ref.slice(AVATAR_PREFIX.length).toLowerCase()}/${size}`;
  }
  if (ref.startsWith(ECON_PREFIX)) {
    return `${IMAGE_SCHEME}://econ/${ref.slice(ECON_PREFIX.length)}/${size}`;
  }
  return `${IMAGE_SCHEME}://cdn/${upstream.slice('https://'.length)}/${size}`;
}

export interface CachedImage {
  ref: string;
  size: ImageSize;
  upstream: string;
}

export function parseCachedImageUrl(raw: string): CachedImage | null {
  const [, kind, body, digits] = CACHED_URL.exec(raw) ?? [];
  const size = IMAGE_SIZES.find((known) => known === Number(digits));
  if (!body || !size) return null;
  const ref = kind === 'cdn' ? `https://${body}` : `${kind}:${body}`;
  const upstream = imageUrl(ref, size);
  return upstream ? { ref, size, upstream } : null;
}

/** The same picture at another size. */
export function resizedImageUrl(handle: string | null | undefined, size: ImageSize): string | null {
  const image = handle ? parseCachedImageUrl(handle) : null;
  return image ? cachedImageUrl(image.ref, size) : null;
}

export function steamMarketListingUrl(marketHashName: string): string {
  return `https://${STEAM_MARKET_HOST}/market/listings/730/${encodeURIComponent(marketHashName)}`;
}

export function isSteamId64(text: string): boolean {
  return /^\d{17}$/.test(text);
}

export function steamProfileUrl(steamId64: string): string {
  if (!isSteamId64(steamId64)) throw new Error('A Steam profile is addressed by a SteamID64');
  return `https://${STEAM_MARKET_HOST}/profiles/${steamId64}`;
}
