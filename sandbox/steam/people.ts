import { SCANS_CODES } from './cast.ts';
import type { SteamWorld } from './world.ts';

const SEES_PHONE_AFTER_MS = 1000;

/** Everyone approves a sign-in on the phone after a moment, and one of them scans QR codes. */
export function letPeopleAnswer(world: SteamWorld): void {
  world.onWaitingLogin = async ({ account, challengeUrl }) => {
    await world.clock.sleep(SEES_PHONE_AFTER_MS);
    world.approve(account?.accountName ?? SCANS_CODES, challengeUrl);
  };
}
