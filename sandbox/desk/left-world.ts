import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { SystemClock } from '#engine/kernel/clock.ts';
import { isObject, parseJson } from '#shared/json.ts';
import { newWorldState, SandboxWorld } from '../world.ts';
import { takeUpWorld } from './kept-world.ts';

/**
 * While the desk uses an engine elsewhere, its own engine plays no world. The shell still wants prices
 * and pictures, and gets them from a copy of the world as it was left. What is done there is forgotten.
 */
export function findLeftWorld(userData: string): () => SandboxWorld | undefined {
  const file = join(userData, 'sandbox-world.json');
  let left: { at: number; world: SandboxWorld } | undefined;
  return () => {
    if (!usesHost(userData)) return undefined;
    const at = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    if (left?.at !== at) {
      left = {
        at,
        world: new SandboxWorld(new SystemClock(), takeUpWorld(file) ?? newWorldState([])),
      };
    }
    return left.world;
  };
}

function usesHost(userData: string): boolean {
  try {
    const settings = parseJson(readFileSync(join(userData, 'settings.json'), 'utf8'));
    return isObject(settings) && isObject(settings.engine) && settings.engine.kind === 'remote';
  } catch {
    return false;
  }
}
