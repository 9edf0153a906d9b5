import type { MemberAccount } from '#main/market/start.ts';

const TOKEN = 'sandbox-member';

/** A member who is always signed in. */
export const sandboxMember: MemberAccount = {
  started: Promise.resolve(),
  isSignedIn: () => true,
  bearer: async () => TOKEN,
  verify: () => {},
};

export function isMember(headers: Headers): boolean {
  return headers.get('Authorization') === `Bearer ${TOKEN}`;
}
