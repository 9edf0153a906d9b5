import type { MemberAccount } from '#main/market/start.ts';
import type { SimulatedWebsite } from '../maker/website.ts';

/** A member who is always signed in. */
export function sandboxMember(website: SimulatedWebsite): MemberAccount {
  return {
    started: Promise.resolve(),
    isSignedIn: () => true,
    bearer: async () => website.admit(),
    verify: () => {},
  };
}
