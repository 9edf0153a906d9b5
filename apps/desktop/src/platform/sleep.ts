const LOOK_MS = 5_000;
const SLEPT_MS = 30_000;

/**
 * Calls back after the computer has slept. Node.js is told nothing of it, but a timer that comes
 * much too late by the wall clock shows that nothing ran for a while.
 */
export function watchForSleep(onResume: () => void): void {
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > LOOK_MS + SLEPT_MS) onResume();
    last = now;
  }, LOOK_MS);
  timer.unref();
}
