import type { WireResponse } from '#engine/kernel/web.ts';
import { STEAM_LOGIN_HOST } from '#shared/hosts.ts';
import { type RouteRequest, redirect } from '../web/simulated-web.ts';
import type { SteamAccount } from './accounts.ts';
import { claimsOf } from './tokens.ts';
import type { SteamWorld } from './world.ts';

export function cookieOf({ headers }: RouteRequest, name: string): string | undefined {
  const pair = headers
    .get('cookie')
    ?.split('; ')
    .find((cookie) => cookie.startsWith(`${name}=`));
  return pair && decodeURIComponent(pair.slice(name.length + 1));
}

/** Whose Community cookies the request carries, while Steam still takes them. */
export function accountOfCookies(
  steam: SteamWorld,
  request: RouteRequest,
): SteamAccount | undefined {
  return accountOfAccessToken(steam, cookieOf(request, 'steamLoginSecure')?.split('||')[1]);
}

/** Where a visitor is led: one with cookies that have ended by way of the page that renews them. */
export function signInPage(request: RouteRequest): WireResponse {
  return cookieOf(request, 'steamLoginSecure') === undefined
    ? redirect('/login/home/')
    : redirect(`https://${STEAM_LOGIN_HOST}/jwt/refresh`);
}

export function accountOfAccessToken(
  steam: SteamWorld,
  token: string | null | undefined,
): SteamAccount | undefined {
  if (!token?.includes('.')) return undefined;
  const { sub, iat, exp } = claimsOf(token);
  const account = steam.accountOf(sub);
  const isValid = account && exp * 1000 > steam.clock.now().getTime();
  const fromMs = Math.max(account?.signInsFromMs ?? 0, account?.cookiesFromMs ?? 0);
  return isValid && iat * 1000 >= fromMs ? account : undefined;
}
