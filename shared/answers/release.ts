/** Where the application's own update stands. */
export type UpdatePhase =
  | { phase: 'disabled'; reason: string }
  | { phase: 'idle' }
  | { phase: 'checking' }
  | { phase: 'downloading'; version: string; percent: number }
  | { phase: 'current'; checkedAt: string }
  | { phase: 'ready'; version: string }
  | { phase: 'error'; message: string; at: string };

/** What the maker's release policy means for this version. */
export interface PolicyStatus {
  retired: { below: string; reason: string } | null;
  paused: { commands: string[]; below: string; reason: string }[];
  fetchedAt: string | null;
}

/** The answer of every release command. */
export interface ReleaseStatus {
  version: string;
  packaged: boolean;
  /** There is a page that says what is new. */
  hasNotes: boolean;
  update: UpdatePhase;
  policy: PolicyStatus;
}
