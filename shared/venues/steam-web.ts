import { STEAM_MARKET_HOST } from '../hosts.ts';

export const STEAM_COMMUNITY = `https://${STEAM_MARKET_HOST}`;

/** Counter-Strike 2 among Steam's apps. */
export const CS2 = 730;

export interface SteamRequest {
  /** Path of the Community's page that would send it. The Web API is asked from nowhere. */
  from?: string;
  /** How the newer market calls a read or a change. */
  valve?: 'queryAction' | 'mutationAction';
  /** What a post carries. */
  posts?: 'form' | 'json';
  /** As answers set them. Of those with the same name the last one counts. */
  cookies?: readonly string[];
}

const CONTENT_TYPES = {
  form: 'application/x-www-form-urlencoded; charset=UTF-8',
  json: 'application/json; charset=utf-8',
};

/**
 * The headers of every request to Steam's sites. Who names no language is shut out after a while,
 * and a post without an origin at once.
 */
export function steamHeaders({ from, valve, posts, cookies = [] }: SteamRequest) {
  const headers: Record<string, string> = {
    'User-Agent': 'Mozilla/5.0 KestrovaTradingDesktop/0.1',
    'Accept-Language': 'en-US,en;q=0.9',
    Accept: from === undefined || valve === 'queryAction' ? 'application/json' : '*/*',
  };
  if (valve !== undefined) headers['x-valve-request-type'] = valve;
  if (from !== undefined) {
    headers.Referer = `${STEAM_COMMUNITY}${from}`;
    // Steam puts the account's own language back now and then, and then refuses in it.
    headers.Cookie = cookieHeader([...cookies, 'Steam_Language=english']);
  }
  if (posts !== undefined) {
    headers['Content-Type'] = CONTENT_TYPES[posts];
    headers.Origin = STEAM_COMMUNITY;
    headers['Sec-Fetch-Dest'] = 'empty';
    headers['Sec-Fetch-Mode'] = 'cors';
    headers['Sec-Fetch-Site'] = 'same-origin';
  }
  return headers;
}

const FIRST_REST_MS = 60_000;
const LONGEST_REST_MS = 30 * 60_000;

/** How long Steam is left alone once it has turned away so many requests in a row. */
export function restAfterRefusalsMs(refusals: number): number {
  return Math.min(FIRST_REST_MS * 2 ** (refusals - 1), LONGEST_REST_MS);
}

function cookieHeader(cookies: readonly string[]): string {
  const jar = new Map<string, string>();
  for (const cookie of cookies) {
    const [, name = '', value = ''] = /^([^=;]*)=([^;]*)/.exec(cookie) ?? [];
    if (name.trim()) jar.set(name.trim(), `${name.trim()}=${value.trim()}`);
  }
  return [...jar.values()].join('; ');
}
