import { existsSync, readFileSync } from 'node:fs';
import type { Clock } from '#engine/kernel/clock.ts';
import { replaceFileSync } from '#shared/files.ts';
import { SandboxWorld, type WorldState } from '../world.ts';

const SAVED_EVERY_MS = 5000;

/** A world that goes on where it was left, as the venues do when only the desk restarts. */
export function keepWorld(file: string, clock: Clock, begin: () => WorldState): SandboxWorld {
  const kept = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const world = new SandboxWorld(clock, kept ? JSON.parse(kept) : begin());
  let saved = kept;
  const save = () => {
    const present = JSON.stringify(world.state);
    if (present !== saved) replaceFileSync(file, present, { suffix: '.new' });
    saved = present;
  };
  // A venue does not forget what it has answered because the desk was killed.
  world.web.onChange = save;
  setInterval(save, SAVED_EVERY_MS).unref();
  process.on('exit', save);
  return world;
}
