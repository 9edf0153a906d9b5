import type { ReleasePolicy } from './policy.ts';

const HOUR_MS = 60 * 60_000;

/** Ends once the stored policy is in force; what the maker says now is asked in the background. */
export async function followReleasePolicy(
  policy: ReleasePolicy,
  announce: () => void,
): Promise<void> {
  const refresh = async () => {
    const answer = await policy.refresh(new Date());
    if (answer === 'applied') announce();
    if (answer === 'invalid') {
      console.warn('Release policy was not valid; the last good copy stands');
    }
  };
  await policy.load();
  void refresh();
  setInterval(refresh, HOUR_MS).unref();
}
