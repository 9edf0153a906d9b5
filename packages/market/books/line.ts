import type { ShellsUrgency } from '#shared/engine-process.ts';

/** Ends when a request may leave for Steam, which counts it together with all that the accounts ask. */
export type SteamTurn = (urgency: ShellsUrgency) => Promise<void>;

/** The place of the order books in the accounts' line to Steam. */
export class PlaceInLine {
  readonly #steamTurn: SteamTurn | undefined;
  readonly #onTurn: () => void;
  /** Since when, for each urgency. */
  readonly #waitingSinceMs = new Map<ShellsUrgency, number>();
  /** Those that were given, and not taken yet. */
  #turns = 0;

  constructor(steamTurn: SteamTurn | undefined, onTurn: () => void) {
    this.#steamTurn = steamTurn;
    this.#onTurn = onTurn;
  }

  /** How long one has waited so far that nobody is in a hurry for; none where none waits. */
  waitedMs(nowMs: number): number | null {
    const sinceMs = this.#waitingSinceMs.get('unasked');
    return sinceMs === undefined ? null : nowMs - sinceMs;
  }

  /** Takes a turn if one was given. If not, it is waited for, and whoever comes first then has it. */
  take(urgency: ShellsUrgency, nowMs: number): boolean {
    if (!this.#steamTurn) return true;
    if (this.#turns > 0) {
      this.#turns -= 1;
      return true;
    }
    if (!this.#waitingSinceMs.has(urgency)) {
      this.#waitingSinceMs.set(urgency, nowMs);
      void this.#steamTurn(urgency).then(() => {
        this.#waitingSinceMs.delete(urgency);
        this.#turns += 1;
        this.#onTurn();
      });
    }
    return false;
  }
}
