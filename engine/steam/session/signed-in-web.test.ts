import { expect, test } from 'vitest';
import { SteamRests, SteamTurnedAway } from '#engine/kernel/steam-rests.ts';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { SignedInWeb } from './signed-in-web.ts';

const MINUTE = 60_000;

test('a change that was checked does not leave minutes later, when others have met a shut door', async () => {
  const clock = new ManualClock();
  const session = { steamId64: '1', sessionId: 's', cookies: [] };
  let sent = 0;
  const sendWeb = async ({ url }: { url: string }) => {
    sent += 1;
    await clock.sleep(1000);
    return { status: 429, headers: new Headers(), body: 'Too Many Requests', url };
  };
  const auth = { getWebSession: async () => session };
  const web = new SignedInWeb(auth, sendWeb, new SteamRests(clock), clock);
  const change = () =>
    web
      .change('anna', () => ({
        url: 'https://steamcommunity.com/market/sellitem/',
        timeoutMs: 20_000,
        redirect: 'follow',
      }))
      .catch((error) => error);
  void change();
  await clock.forward(2 * MINUTE);
  const tries = [change(), change()];
  await clock.forward(2000);
  for (const tried of tries) {
    expect(await Promise.race([tried, 'waits'])).toBeInstanceOf(SteamTurnedAway);
  }
  await clock.forward(10 * MINUTE);
  expect(sent).toBe(2);
});
