import type { Clock } from '#engine/kernel/clock.ts';
import { Dice } from '../dice.ts';
import type { SandboxWorld } from '../world.ts';
import { Player } from './player.ts';

const MINUTE_MS = 60_000;
/** On the clock of the computer that the sandbox runs on. */
const EVENING = { from: 18, to: 24 };

/** For as long as the world runs, everyone plays now and then in the evening. */
export function letOwnersPlay(world: SandboxWorld): void {
  for (const accountName of world.steam.accounts.keys()) void spendEvenings(world, accountName);
}

async function spendEvenings(world: SandboxWorld, accountName: string): Promise<never> {
  const { clock } = world;
  const dice = new Dice(clock.now().getTime() + accountName.length);
  const player = new Player(world, accountName, dice);
  // The sandbox was closed in the middle of a game.
  if (world.steam.account(accountName).playingElsewhere !== null) player.leave();
  for (;;) {
    // Nobody who has just opened the desk is thrown out of it at once.
    await clock.sleep((15 + dice.below(45)) * MINUTE_MS);
    if (isEvening(clock)) await player.play((5 + dice.below(15)) * MINUTE_MS);
  }
}

function isEvening(clock: Clock): boolean {
  const hour = clock.now().getHours();
  return hour >= EVENING.from && hour < EVENING.to;
}
