import type { SteamAccount } from './accounts.ts';
import type { SteamItem } from './items.ts';

/** Steam's end of one line, as the rest of the simulated Steam speaks over it. */
export interface Line {
  /** Who is logged on over this line. */
  readonly account: SteamAccount | undefined;
  /** Lines with the same one count as one machine. */
  readonly logonId: number;
  readonly game: Coordinator;
  /** The connection breaks. */
  lose(): void;
  /** Steam ends the session of a client that is asleep, which hears of it only long after it wakes. */
  loseUnheard(): void;
  /** Steam ends the session, and says why. */
  expel(eresult: number): void;
  /** Which game another computer plays on the account, or which one this client plays. */
  tellPlaying(ownApp?: number): void;
}

/** The game coordinator's end of one line. */
export interface Coordinator {
  /** The account is in the game, as far as its client says. */
  readonly isPlayed: boolean;
  /** Until the client starts the game anew. */
  showsNoContents: boolean;
  /** Ends the session, which its client may ask for again. */
  drop(): void;
  /** Begins the session anew, as after an update of the game. */
  restart(): void;
  /** Ends the session for good. */
  refuse(message: string, code: number): void;
  /** The account has the item from now on, or has it back from a storage unit. */
  tellGain(item: SteamItem): void;
  /** The item has left the account, or lies in a storage unit now. */
  tellLoss(id: string): void;
  /** The item has other attributes now. */
  tellChange(itemId: string): void;
  notify(itemId: string, notice: number): void;
}
