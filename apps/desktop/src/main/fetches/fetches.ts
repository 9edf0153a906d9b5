/*
 * Decides which addresses the main process may ask, and under which name and redirect rule. Each
 * guard compares the address with fixed hosts or whole addresses and throws before `send` is
 * called, so a refused request causes no traffic. What passes goes to the one `send` that was
 * handed in, in some cases with the app's own User-Agent put over the caller's. The guards see
 * only the first address, which is why several of them also restrict redirects.
 */
import {
  CATALOGUE_HOST,
  CSFLOAT_SCHEMA_URL,
  DOWNLOAD_HOST,
  MEMBER_ORIGIN,
  RELEASE_POLICY_URL,
  STEAM_MARKET_HOST,
} from '#shared/hosts.ts';
import { EMBLEM_HOST, IMAGE_HOSTS } from '#shared/images.ts';
import { steamHeaders } from '#shared/venues/steam-web.ts';
import { APP_VERSION } from '../release/version.ts';

/** Sends a request. It keeps no cookies and no cache, so no request can be told by an earlier one. */
export type Send = (url: string, options?: RequestInit) => Promise<Response>;

export interface ShellFetches {
  releasePolicyFetch: Send;
  updateFetch: Send;
  catalogueFetch: Send;
  csfloatSchemaFetch: Send;
  marketFetch: Send;
  memberFetch: Send;
  memberAccountFetch: Send;
  fetchImage: Send;
}

/**
 * The slash at the end matters: without it, a path such as /member/v10/a would pass as well.
 */
const MEMBER_PATH = '/member/v1/';
const PICTURE = { ...steamHeaders({}), Accept: 'image/*' };

export function userAgent(): string {
  return `Kestrova-Desktop/${APP_VERSION} (${process.platform}; ${process.arch})`;
}

/** Puts a guard before each kind of request; what passes goes out through `send`. */
export function guardedFetches(send: Send): ShellFetches {
  const catalogueFetch: Send = async (url, options) => {
    // A text that is no address makes URL throw here. As the function is async, the caller gets a
    // rejected promise, just as for a refusal.
    const { protocol, host } = new URL(url);
    if (protocol !== 'https:' || host !== CATALOGUE_HOST) {
      throw new Error(`catalogue: refused ${host}`);
    }
    return send(url, identified(options));
  };

  return {
    catalogueFetch,

    async releasePolicyFetch(url, options) {
      // The whole text is compared, so even an added query is refused.
      if (url !== RELEASE_POLICY_URL) throw new Error(`release policy: refused ${url}`);
      return send(url, options);
    },

    async updateFetch(url, options) {
      const { protocol, host } = new URL(url);
      if (protocol !== 'https:' || host !== DOWNLOAD_HOST)
        throw new Error(`update: refused ${host}`);
      // The redirect mode stands last so that the caller's options cannot change it. With 'error',
      // a redirect fails the request instead of leading on to a host that was not checked.
      return send(url, { ...identified(options), redirect: 'error' });
    },

    async csfloatSchemaFetch(url, options) {
      if (url !== CSFLOAT_SCHEMA_URL) throw new Error(`csfloat schema: refused ${url}`);
      return send(url, options);
    },

    // Only headers and signal are taken over; a method or body in the options is dropped, so these
    // requests go out as plain GETs.
    async marketFetch(url, { headers, signal } = {}) {
      const { protocol, host } = new URL(url);
      if (protocol !== 'https:') throw new Error(`market-data: refused ${protocol}//${host}`);
      if (host === CATALOGUE_HOST) return catalogueFetch(url, { headers, signal });
      if (host === STEAM_MARKET_HOST) return send(url, { headers, signal, redirect: 'error' });
      throw new Error(`market-data: refused ${host}`);
    },

    async memberFetch(url, options) {
      const { protocol, host, pathname } = new URL(url);
      // URL has already resolved dot segments in the pathname, so /member/v1/../v2/a is compared
      // as /member/v2/a and refused.
      if (protocol !== 'https:' || host !== CATALOGUE_HOST || !pathname.startsWith(MEMBER_PATH)) {
        throw new Error(`member: refused ${host}${pathname}`);
      }
      return send(url, { ...identified(options), redirect: 'error' });
    },

    async memberAccountFetch(url, options) {
      const { origin, host } = new URL(url);
      // The origin covers protocol, host and port in one comparison.
      if (origin !== MEMBER_ORIGIN) throw new Error(`kestrova account: refused ${host}`);
      return send(url, identified(options));
    },

    async fetchImage(url, options) {
      const { protocol, host } = new URL(url);
      if (protocol !== 'https:' || !IMAGE_HOSTS.includes(host)) {
        throw new Error(`image: refused ${host}`);
      }
      const headers = host === EMBLEM_HOST ? undefined : PICTURE;
      // Headers from the caller replace the picture headers as a whole; the two are not merged.
      // With 'manual', a redirect is not followed but handed back for the caller to deal with.
      return send(url, { headers, ...options, redirect: 'manual' });
    },
  };
}

/**
 * Works on copies, so the caller's options and headers stay as they were. Headers ignores the case
 * of names, so `set` also replaces a `user-agent`.
 */
function identified(options: RequestInit = {}): RequestInit {
  const headers = new Headers(options.headers);
  headers.set('User-Agent', userAgent());
  return { ...options, headers };
}
