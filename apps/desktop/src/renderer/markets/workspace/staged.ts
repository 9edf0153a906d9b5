import { createStore } from '../../lib/store.ts';
import { isShown, type WorkspaceRow } from './staged-row.ts';
import { EMPTY, isUnfolded, type WorkspaceState } from './staging.ts';

const STAGED = 'kestrova.staged';

/** The window's two workspaces. */
export const staged = {
  listing: createStore<WorkspaceState>(EMPTY),
  reprice: createStore<WorkspaceState>(EMPTY),
};

/** One dock must not unfold over what is typed in the other. */
export function isDockOpen(): boolean {
  return Object.values(staged).some((store) => isUnfolded(store.read()));
}

export type WorkspaceName = keyof typeof staged;

export type RowsOfBoth = Record<WorkspaceName, readonly WorkspaceRow[]>;

export function rowsOfBoth(rowsOf: (name: WorkspaceName) => readonly WorkspaceRow[]): RowsOfBoth {
  return { listing: rowsOf('listing'), reprice: rowsOf('reprice') };
}

export const NO_ROWS = rowsOfBoth(() => []);

/** How many listings and new prices are staged, of one account or of all. */
export function countStaged(accountId?: string): number {
  return Object.values(staged)
    .flatMap((store) => store.read().rows)
    .filter((row) => isShown(row) && (accountId === undefined || row.entry.accountId === accountId))
    .length;
}

/** What an earlier window has left under this name. */
export async function readKept(name: string): Promise<RowsOfBoth> {
  try {
    const kept = await caches.match(`/${name}`);
    if (kept) return await kept.json();
  } catch {
    // What the browser does not give must keep no account from being cleared, and no window from opening.
  }
  return NO_ROWS;
}

/** Thousands of rows are more than the session's own storage takes. */
export async function keep(name: string, rows: RowsOfBoth): Promise<void> {
  // It stays when it is empty: a browser that ends within seconds may forget one that was just made.
  const cache = await caches.open(name);
  const isEmpty = Object.values(rows).every(({ length }) => length === 0);
  if (isEmpty) await cache.delete(`/${name}`);
  else await cache.put(`/${name}`, new Response(JSON.stringify(rows)));
}

/** Takes back what the window kept for itself before it was loaded anew. */
export async function startStaged(): Promise<void> {
  try {
    // Most starts find nothing, and look no further.
    if (sessionStorage.getItem(STAGED) === null) return;
    sessionStorage.removeItem(STAGED);
    const { listing, reprice } = await readKept(STAGED);
    staged.listing.publish({ ...EMPTY, rows: listing });
    staged.reprice.publish({ ...EMPTY, rows: reprice });
    await keep(STAGED, NO_ROWS);
  } catch {
    // There is nothing to take back.
  }
}

/** Keeps what other accounts have staged while the window is loaded anew without this one. */
export async function keepStagedBut(accountId: string): Promise<void> {
  const others = rowsOfBoth((name) =>
    staged[name].read().rows.filter((row) => isShown(row) && row.entry.accountId !== accountId),
  );
  try {
    await keep(STAGED, others);
    sessionStorage.setItem(STAGED, 'kept');
  } catch {
    // The browser stores nothing. The account has gone already.
  }
}
