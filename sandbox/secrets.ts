import { MEMBER_SECRETS } from './maker/website.ts';
import { TOKEN_HEAD } from './steam/tokens.ts';
import { cookieOf } from './steam/web-sessions.ts';
import type { SandboxWorld } from './world.ts';

/**
 * Listens from now on, and answers with all that would let somebody else in: what people type, how
 * the venues' tokens begin, and the cookie that the desk makes up itself.
 */
export function secretsOf({ web, steam, csfloat }: SandboxWorld): () => string[] {
  const sessionIds = new Set<string>();
  web.listeners.add((request) => {
    const id = cookieOf(request, 'sessionid');
    if (id) sessionIds.add(id);
  });
  return () => [
    ...[...steam.accounts.values()].flatMap(({ accountName, password, guardCode }) => [
      password,
      guardCode,
      csfloat.account(accountName).apiKey,
    ]),
    TOKEN_HEAD,
    ...Object.values(MEMBER_SECRETS),
    ...sessionIds,
  ];
}
