import type { KestrovaProblem, KestrovaStatus } from '#shared/answers/member.ts';
import type { Tone } from '../../kit/marks.tsx';
import { engine } from '../../lib/engine.ts';
import { useFollowed } from '../../lib/use-followed.ts';

export function useKestrova(onFailure?: (error: unknown) => void) {
  return useFollowed('kestrova-account', engine.kestrovaStatus, onFailure);
}

/** Whether this build has an address for the maker's services, float curves among them. */
export function useMakerServices(): boolean {
  const [status] = useKestrova();
  return status?.state !== 'absent';
}

export function holdsSession({ state }: KestrovaStatus): boolean {
  return state === 'signedIn' || state === 'unconfirmed';
}

interface Look {
  tone?: Tone;
  name: string;
  detail: string;
  title: string;
}

/** The member's status at a glance. */
export function look(status: KestrovaStatus | null): Look {
  const name = status?.account?.persona ?? 'Kestrova account';
  const detail = 'Signed in to Kestrova';
  switch (status?.state) {
    case undefined:
      return { name: 'Kestrova', detail: 'Checking the sign-in', title: 'Kestrova account' };
    case 'signedIn':
      return { tone: 'live', name, detail, title: `${detail} as ${name}` };
    case 'unconfirmed':
      return {
        tone: 'partial',
        name,
        detail,
        title: `${detail} as ${name}. Kestrova has not confirmed it since the app started.`,
      };
    case 'signingIn':
      return {
        tone: 'blocked',
        name: 'Signing in',
        detail: 'Approve it in your browser',
        title: 'Signing in to Kestrova: approve it in your browser',
      };
    case 'absent':
      return { name, detail: 'Not available in this build', title: 'Kestrova account' };
    case 'signedOut':
      return {
        name: 'Not signed in',
        detail: 'Sign in to Kestrova',
        title: 'Not signed in to Kestrova.',
      };
  }
}

const PROBLEMS: Record<KestrovaProblem, string> = {
  declined: 'The sign-in was declined in the browser.',
  timedOut: 'The sign-in timed out before the browser came back. Try again.',
  failed: 'The sign-in did not complete. Try again.',
  unavailable: 'Kestrova did not answer. Check your connection and try again.',
  storage: 'This computer could not store the sign-in securely, so it was not kept.',
  browser: 'Your browser could not be opened.',
};

export function problemText(problem: KestrovaProblem): string {
  return PROBLEMS[problem];
}
