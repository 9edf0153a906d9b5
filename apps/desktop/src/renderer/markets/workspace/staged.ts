import { createStore } from '../../lib/store.ts';
import { EMPTY, isShown, type WorkspaceRow, type WorkspaceState } from './staging.ts';

const KEPT = 'kestrova.staged';

type Rows = Record<'listing' | 'reprice', readonly WorkspaceRow[]>;

/** What the window kept for itself before it was loaded anew. */
function takeKept(): Partial<Rows> {
  try {
    const kept = sessionStorage.getItem(KEPT);
    sessionStorage.removeItem(KEPT);
    return kept === null ? {} : JSON.parse(kept);
  } catch {
    return {};
  }
}

const { listing = [], reprice = [] } = takeKept();

/** The window's two workspaces. */
export const staged = {
  listing: createStore<WorkspaceState>({ ...EMPTY, rows: listing }),
  reprice: createStore<WorkspaceState>({ ...EMPTY, rows: reprice }),
};

/** Keeps what other accounts have staged while the window is loaded anew without this one. */
export function keepStagedBut(accountId: string): void {
  const others = ({ rows }: WorkspaceState) =>
    rows.filter((row) => isShown(row) && row.entry.accountId !== accountId);
  const kept: Rows = {
    listing: others(staged.listing.read()),
    reprice: others(staged.reprice.read()),
  };
  try {
    sessionStorage.setItem(KEPT, JSON.stringify(kept));
  } catch {
    // There is more than a browser stores, or it stores nothing. The account has gone already.
  }
}

/** How many listings and new prices are staged, of one account or of all. */
export function countStaged(accountId?: string): number {
  return Object.values(staged)
    .flatMap((store) => store.read().rows)
    .filter((row) => isShown(row) && (accountId === undefined || row.entry.accountId === accountId))
    .length;
}
