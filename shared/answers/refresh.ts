/** A thing the engine reads from a venue, narrowed to one item or storage unit where it has many. */
interface SurfaceScope {
  kind: 'account' | 'item' | 'casket';
  id?: string;
}

export type RefreshTier = 'ACTIVE' | 'BACKGROUND';

/** How reading one scope of an account stands. */
export interface ScopeStatus {
  ref: { surface: string; scope: SurfaceScope };
  since: string;
  /** How many readers wait for it. */
  needs: number;
  state: 'unreadable' | 'walking' | 'held' | 'due' | 'idle';
  until?: string;
  reason?: string;
  /** Why the last look at it did not finish. */
  failed?: string;
}

/** Why a surface that is rationed by the day rests: nobody may read it, or only a person. */
export const RATION_SPENT = 'daily read limit spent';
export const AUTOMATIC_SHARE_SPENT = 'automatic share of the daily read limit spent';

/** How an account is kept current, as "refresh.status" answers it. */
export interface RefreshStatus {
  accountId: string;
  tier: RefreshTier;
  /** The engine reads this account on its own. */
  running: boolean;
  /** A bulk of it is on its way to Steam, which counts all that this computer asks. */
  needsSteam?: boolean;
  /** Something of it is on its way to another own account or to a buyer. An engine host may not tell. */
  isDelivering?: boolean;
  scopes: ScopeStatus[];
  heldUntil?: string;
  reason?: string;
  heldSurface?: string;
}

/** How one read of a venue went, in the form the window shows. */
export interface ReadOutcome {
  observationId: number | null;
  complete: boolean;
  pagesWalked: number;
  totalExpected: number | null;
  error?: string;
}
