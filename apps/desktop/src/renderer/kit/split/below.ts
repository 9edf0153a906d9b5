import { useSyncExternalStore } from 'react';

/** The style sheets draw the line at the same width. */
const narrow = globalThis.matchMedia?.('(width <= 1100px)');

function followWidth(onChange: () => void): () => void {
  narrow.addEventListener('change', onChange);
  return () => narrow.removeEventListener('change', onChange);
}

/** Whether the inspector lies below the list, wide and low. Its actions then come before its prices. */
export function useIsBelowList(): boolean {
  return useSyncExternalStore(followWidth, () => narrow.matches);
}
