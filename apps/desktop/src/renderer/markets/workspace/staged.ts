import { createStore } from '../../lib/store.ts';
import { isShown, type WorkspaceRow } from './staged-row.ts';
import { EMPTY, type WorkspaceState } from './staging.ts';

const KEPT = 'kestrova.staged';

type Rows = Record<'listing' | 'reprice', readonly WorkspaceRow[]>;

/** The window's two workspaces. */
export const staged = {
  listing: createStore<WorkspaceState>(EMPTY),
  reprice: createStore<WorkspaceState>(EMPTY),
};

/** Takes back what the window kept for itself before it was loaded anew. */
export async function startStaged(): Promise<void> {
  try {
    // Most starts find nothing, and look no further.
    if (sessionStorage.getItem(KEPT) === null) return;
    sessionStorage.removeItem(KEPT);
    const kept = await caches.match(`/${KEPT}`);
    if (!kept) return;
    const { listing, reprice }: Rows = await kept.json();
    staged.listing.publish({ ...EMPTY, rows: listing });
    staged.reprice.publish({ ...EMPTY, rows: reprice });
    await caches.delete(KEPT);
  } catch {
    // There is nothing to take back.
  }
}

/** Keeps what other accounts have staged while the window is loaded anew without this one. */
export async function keepStagedBut(accountId: string): Promise<void> {
  const others = ({ rows }: WorkspaceState) =>
    rows.filter((row) => isShown(row) && row.entry.accountId !== accountId);
  const kept: Rows = {
    listing: others(staged.listing.read()),
    reprice: others(staged.reprice.read()),
  };
  try {
    // Thousands of rows are more than the session's own storage takes, which only says that they are there.
    const cache = await caches.open(KEPT);
    await cache.put(`/${KEPT}`, new Response(JSON.stringify(kept)));
    sessionStorage.setItem(KEPT, 'kept');
  } catch {
    // The browser stores nothing. The account has gone already.
  }
}

/** How many listings and new prices are staged, of one account or of all. */
export function countStaged(accountId?: string): number {
  return Object.values(staged)
    .flatMap((store) => store.read().rows)
    .filter((row) => isShown(row) && (accountId === undefined || row.entry.accountId === accountId))
    .length;
}
