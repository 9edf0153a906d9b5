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

test.each([true, false])(
  'a session is asked whether Steam lets it in, signed out: %s',
  async (isOut) => {
    const clock = new ManualClock();
    const asked: string[] = [];
    const sendWeb = async ({ url, headers = {} }: { url: string; headers?: object }) => {
      const isAnna = JSON.stringify(headers).includes('of=anna');
      asked.push(isAnna ? 'anna' : 'ben');
      return { status: isAnna ? 403 : 200, headers: new Headers(), body: 'Access Denied', url };
    };
    const auth = {
      getWebSession: async (name: string) => ({
        steamId64: name,
        sessionId: name,
        cookies: [`of=${name}`],
      }),
    };
    const web = new SignedInWeb(auth, sendWeb, new SteamRests(clock), clock);
    const change = (name: string) =>
      web
        .change(name, () => ({
          from: '/market/',
          url: 'https://steamcommunity.com/market/sellitem/',
          timeoutMs: 20_000,
          redirect: 'follow',
        }))
        .catch(() => {});
    await change('ben');
    if (isOut) web.forget('ben');
    await change('anna');
    expect(asked).toEqual(isOut ? ['ben', 'anna'] : ['ben', 'anna', 'ben', 'anna']);
  },
);
