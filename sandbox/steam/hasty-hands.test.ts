/*
 * Plays twelve rounds of random connects, sign-ins, sign-outs and line losses against a simulated
 * Steam, with the dice seeded anew for each case. The deeds can overlap because several are
 * started without being awaited, and the simulated clock moves them on. `isWanted` remembers the
 * person's last wish; after each round has settled, the session's phase and the number of open
 * lines must agree with it.
 */
import { expect, test } from 'vitest';
import { Dice } from '../dice.ts';
import { steamAccount } from './accounts.ts';
import { openSessions, openSteamContext } from './testing.ts';

const MINUTE_MS = 60_000;
const PAUSES_MS = [100, 1000, 10_000];

test.each([1, 2, 3, 4, 5, 6])(
  'whatever a person does before the last thing is done, the last thing holds (%i)',
  async (seed) => {
    const dice = new Dice(seed * 7919);
    const context = openSteamContext(steamAccount('anna', 1));
    const { clock, ports, world } = context;
    const sessions = openSessions(context);

    let isWanted = true;
    const connect = () => {
      isWanted = true;
      void sessions.connect('anna');
    };
    const signIn = async () => {
      const begin = sessions.beginCredentialLogin('anna', 'anna-password');
      // The login waits on this clock, so awaiting `begin` before moving it would never end.
      await clock.forward(1000);
      const prompt = await begin;
      if (prompt.kind === 'authed') throw new Error('Steam asked for no code.');
      const submit = sessions.submitGuardCode(prompt.sessionHandle, 'K3STR');
      await clock.forward(4000);
      await submit;
      connect();
    };
    const deeds = [
      connect,
      signIn,
      () => {
        isWanted = false;
        void sessions.signOut('anna');
      },
      () => world.dropLine(),
      () => world.linesOf('anna')[0]?.expel(dice.pick([6, 34, 84])),
      () => void ports.auth.getWebSession('anna').catch(() => {}),
    ];

    connect();
    for (let evening = 0; evening < 12; evening += 1) {
      // The count is a fraction: a start of 3.5 runs the body at 3.5, 2.5, 1.5 and 0.5, so four
      // deeds.
      for (let left = 1 + dice.random() * 5; left > 0; left -= 1) {
        await dice.pick(deeds)();
        await clock.forward(dice.random() * dice.pick(PAUSES_MS));
      }
      await clock.forward(2 * MINUTE_MS);
      // Who has not reached the game yet is not watched, and asks once more.
      if (isWanted) connect();
      await clock.forward(2 * MINUTE_MS);
      const { phase } = await sessions.connection('anna');
      expect([phase, world.lines.size]).toEqual(isWanted ? ['CONNECTED', 1] : ['SIGNED_OUT', 0]);
    }
    sessions.stopSupervising();
  },
);
