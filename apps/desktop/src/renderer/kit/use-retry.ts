import { useEffect, useEffectEvent } from 'react';

/**
 * Tries a failed picture again: when the network comes back, and after a while where `waitMs` says
 * so. The image store may be backing off from its own source meanwhile.
 */
export function useRetry(failed: boolean, waitMs: number | undefined, retry: () => void): void {
  const again = useEffectEvent(retry);
  useEffect(() => {
    if (!failed) return;
    const timer = waitMs === undefined ? undefined : setTimeout(() => again(), waitMs);
    const online = () => again();
    window.addEventListener('online', online);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('online', online);
    };
  }, [failed, waitMs]);
}
