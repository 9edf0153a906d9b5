/*
 * Answers the commands about the member's sign-in by wrapping each session method in one guard.
 * The guard gives a fixed absent status when there is no maker, and otherwise waits for the member
 * to have started before it calls the session.
 */
import type { KestrovaStatus } from '#shared/answers/member.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

const ABSENT: KestrovaStatus = {
  state: 'absent',
  account: null,
  verifiedAt: null,
  ended: null,
  problem: null,
};

export function memberAnswers({ member, hasMaker }: ShellServices) {
  const answer =
    (ask: (session: typeof member.session) => KestrovaStatus | Promise<KestrovaStatus>) =>
    async () => {
      // Comes before the wait, so that a desk without a maker answers without touching the
      // session.
      if (!hasMaker) return ABSENT;
      // Until the saved sign-in has been taken up, the member would seem signed out.
      await member.started;
      return ask(member.session);
    };
  return {
    'kestrova.status': answer((session) => session.status()),
    'kestrova.signIn': answer((session) => session.signIn()),
    'kestrova.cancelSignIn': answer((session) => session.cancelSignIn()),
    'kestrova.verify': answer((session) => session.verify()),
    'kestrova.signOut': answer((session) => session.signOut()),
  } satisfies Answers;
}
