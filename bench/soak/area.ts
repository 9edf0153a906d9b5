import type { EngineRig } from '#sandbox/engine-rig.ts';
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';

/** What an area is given to play with. */
export interface Table {
  rig: EngineRig;
  random(): number;
  pick<Choice>(choices: readonly Choice[]): Choice | undefined;
  /** A new id for a command, the same in every run with this seed. */
  commandId(): string;
  /** A trader asks for something and does not wait. The desk may refuse, but must not break. */
  ask(command: RuntimeCommand): void;
  /** What was asked for in all areas, the latest last. */
  asked: readonly RuntimeCommand[];
  /** Something happened that a later fault may come from. */
  note(sentence: string): void;
  /** Something happened that must not. */
  fault(sentence: string): void;
}

export interface Move {
  /** How often, beside the others. What people do only before the desk knows them has 0. */
  weight: number;
  play(account: SteamAccount): void;
}

/** One kind of trading in the soak. It is made before the engine first connects, and may furnish the world. */
export type Area = (table: Table) => {
  moves: Record<string, Move>;
  /** The desk is about to see the accounts for the first time. */
  begin?(): void;
  /** The faults have ended: people do what still waits for them. Called until all is at rest. */
  windDown?(): void;
  /** Where the record differs from the sandbox's truth, once all should be at rest. */
  judge(): string[];
};
