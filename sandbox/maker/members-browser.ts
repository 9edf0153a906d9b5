import { setTimeout as sleep } from 'node:timers/promises';
import type { Send } from '#main/fetches/fetches.ts';

const READS_FOR_MS = 1000;

/** The member's own browser: it asks the website for a page, and brings its answer to the desk. */
export async function visit(url: string, send: Send): Promise<Response | undefined> {
  const back = (await send(url)).headers.get('Location');
  return back?.startsWith('http://127.0.0.1:') ? fetch(back, { redirect: 'manual' }) : undefined;
}

/** Opens a link as the platform does, for a member who answers after a moment. */
export function membersBrowser(send: Send): (url: string) => Promise<void> {
  return async (url) => {
    sleep(READS_FOR_MS)
      .then(() => visit(url, send))
      // The desk may have stopped waiting.
      .catch(() => {});
  };
}
