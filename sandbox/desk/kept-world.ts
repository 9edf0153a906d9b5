import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Clock } from '#engine/kernel/clock.ts';
import { replaceFileSync } from '#shared/files.ts';
import { SandboxWorld, WORLD_EDITION, type WorldState } from '../world.ts';

const SAVED_EVERY_MS = 5000;

/**
 * A world that goes on where it was left, as the venues do when only the desk restarts. One from an
 * earlier desk begins anew, and so does the trading record beside it, which nobody has opened yet.
 */
export function keepWorld(file: string, clock: Clock, begin: () => WorldState): SandboxWorld {
  const kept = readKept(file);
  if (kept === null) {
    console.error(
      'The sandbox was left by an earlier version and begins anew. Sign in to its accounts again.',
    );
    for (const end of ['', '-wal', '-shm']) {
      rmSync(join(dirname(file), `trading.sqlite${end}`), { force: true });
    }
  }
  const world = new SandboxWorld(clock, kept ?? begin());
  let saved = '';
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

/** Undefined where no world was kept, and null for one that cannot go on. */
function readKept(file: string): WorldState | null | undefined {
  if (!existsSync(file)) return undefined;
  try {
    const kept = JSON.parse(readFileSync(file, 'utf8'));
    return kept.edition === WORLD_EDITION ? kept : null;
  } catch {
    return null;
  }
}
