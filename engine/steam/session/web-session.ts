import type { WebSession } from '#engine/kernel/ports.ts';

/** How long Steam will take the cookies: they say so in a token of their own. */
export function timeLeftMs({ cookies }: Pick<WebSession, 'cookies'>, now: Date): number {
  const endMs = endOf(cookies);
  return endMs === null ? Number.POSITIVE_INFINITY : endMs - now.getTime();
}

function endOf(cookies: string[]): number | null {
  for (const cookie of cookies) {
    const value = /^steamLoginSecure=([^;]+)/.exec(cookie)?.[1];
    const claims = value && decodeURIComponent(value).split('||')[1]?.split('.')[1];
    if (!claims) continue;
    try {
      const { exp } = JSON.parse(Buffer.from(claims, 'base64url').toString());
      return typeof exp === 'number' ? exp * 1000 : null;
    } catch {
      // An unreadable token is Steam's to judge; the answer 401 brings a new session too.
      return null;
    }
  }
  return null;
}
