/*
 * Keeps a simulated world's accounts in a file: they are read from it, or made by `cast` when it
 * is absent or empty, and written back on a timer and at exit.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { Clock } from '#engine/kernel/clock.ts';
import { replaceFileSync } from '#shared/files.ts';
import type { SteamAccount } from './accounts.ts';
import { SteamWorld } from './world.ts';

const SAVED_EVERY_MS = 5000;

/** A world that goes on where it was left, as Steam does when only the desk restarts. */
export function keepWorld(file: string, clock: Clock, cast: () => SteamAccount[]): SteamWorld {
  const kept = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const accounts: SteamAccount[] = kept ? JSON.parse(kept) : cast();
  const world = new SteamWorld(clock, accounts);
  let saved = kept;
  const save = () => {
    const present = JSON.stringify([...world.accounts.values()]);
    if (present !== saved) replaceFileSync(file, present, { suffix: '.new' });
    saved = present;
  };
  // `unref` keeps this timer from holding the process open. The exit handler must stay
  // synchronous, as Node waits for nothing there.
  setInterval(save, SAVED_EVERY_MS).unref();
  process.on('exit', save);
  return world;
}
