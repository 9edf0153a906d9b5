/** Why the last sign-in did not come about. */
export type KestrovaProblem =
  'failed' | 'browser' | 'declined' | 'timedOut' | 'unavailable' | 'storage';

/** The answer of every command of the member account. */
export interface KestrovaStatus {
  /**
   * "absent": this build knows no website to sign in to. "unconfirmed": a sign-in is held, and the
   * website has not said lately that it stands.
   */
  state: 'absent' | 'signedOut' | 'signingIn' | 'unconfirmed' | 'signedIn';
  account: { userId: string; persona: string | null; steamId64: string | null } | null;
  verifiedAt: string | null;
  /** The website ended the session. */
  ended: { persona: string | null; at: string } | null;
  problem: KestrovaProblem | null;
}
