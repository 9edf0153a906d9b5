import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

/** Until the saved sign-in has been taken up, the member would seem signed out. */
export function memberAnswers(services: ShellServices) {
  const session = () => services.member.started.then(() => services.member.session);
  return {
    'kestrova.status': async () => (await session()).status(),
    'kestrova.signIn': async () => (await session()).signIn(),
    'kestrova.cancelSignIn': async () => (await session()).cancelSignIn(),
    'kestrova.verify': async () => (await session()).verify(),
    'kestrova.signOut': async () => (await session()).signOut(),
  } satisfies Answers;
}
