import { existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Clock } from '#engine/kernel/clock.ts';
import { replaceFileSync } from '#shared/files.ts';
import { SandboxWorld, WORLD_EDITION, type WorldState } from '../world.ts';

/** A world that goes on where it was left, as the venues do when only the desk restarts. */
export function keepWorld(file: string, clock: Clock, begin: () => WorldState): SandboxWorld {
  const world = new SandboxWorld(clock, takeUpWorld(file) ?? begin());
  let saved = '';
  const save = () => {
    const present = JSON.stringify(world.state);
    if (present !== saved) replaceFileSync(file, present, { suffix: '.new' });
    saved = present;
  };
  // A venue does not forget what it has answered because the desk was killed.
  world.web.onChange = save;
  world.steam.behaviour.onChange = save;
  process.on('exit', save);
  return world;
}

/**
 * The world as it was left, if it can go on. One from an earlier version cannot, and takes the
 * trading record beside it along, which nobody has opened yet.
 */
export function takeUpWorld(file: string): WorldState | undefined {
  if (!existsSync(file)) return undefined;
  const kept = readWorld(file);
  if (kept?.edition === WORLD_EDITION) return kept;
  console.error(
    'The sandbox was left by an earlier version and begins anew. Sign in to its accounts again.',
  );
  for (const end of ['', '-wal', '-shm']) {
    rmSync(join(dirname(file), `trading.sqlite${end}`), { force: true });
  }
  return undefined;
}

function readWorld(file: string): WorldState | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}
