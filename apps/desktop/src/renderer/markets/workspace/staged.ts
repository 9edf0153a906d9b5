import { createStore } from '../../lib/store.ts';
import { isShown, type WorkspaceRow } from './staged-row.ts';
import { EMPTY, isUnfolded, type WorkspaceState } from './staging.ts';

const STAGED = 'kestrova.staged';

/** The window's two workspaces. */
export const staged = {
  listing: createStore<WorkspaceState>(EMPTY),
  reprice: createStore<WorkspaceState>(EMPTY),
};

export function workspaceOf({ entry }: WorkspaceRow) {
  return entry.listing ? staged.reprice : staged.listing;
}

/** The rows of both. */
export function stagedRows(): WorkspaceRow[] {
  return Object.values(staged).flatMap((store) => store.read().rows);
}

/** One dock must not unfold over what is typed in the other. */
export function isDockOpen(): boolean {
  return Object.values(staged).some((store) => isUnfolded(store.read()));
}

/** How many listings and new prices are staged, of one account or of all. */
export function countStaged(accountId?: string): number {
  const isMeant = ({ entry }: WorkspaceRow) =>
    accountId === undefined || entry.accountId === accountId;
  return stagedRows().filter((row) => isShown(row) && isMeant(row)).length;
}

/** What an earlier window has left under this name. */
export async function readKept(name: string): Promise<readonly WorkspaceRow[]> {
  try {
    const kept = await caches.match(`/${name}`);
    // Versions before this one kept the rows of each workspace in a list of their own.
    if (kept) return Object.values<WorkspaceRow>(await kept.json()).flat();
  } catch {
    // What the browser does not give must keep no account from being cleared, and no window from opening.
  }
  return [];
}

/** Thousands of rows are more than the session's own storage takes. */
export async function keep(name: string, rows: readonly WorkspaceRow[]): Promise<void> {
  // It stays when it is empty: a browser that ends within seconds may forget one that was just made.
  const cache = await caches.open(name);
  if (rows.length === 0) await cache.delete(`/${name}`);
  else await cache.put(`/${name}`, new Response(JSON.stringify(rows)));
}

/** Takes back what the window kept for itself before it was loaded anew. */
export async function startStaged(): Promise<void> {
  try {
    // Most starts find nothing, and look no further.
    if (sessionStorage.getItem(STAGED) === null) return;
    sessionStorage.removeItem(STAGED);
    const kept = await readKept(STAGED);
    for (const store of Object.values(staged)) {
      store.publish({ ...EMPTY, rows: kept.filter((row) => workspaceOf(row) === store) });
    }
    await keep(STAGED, []);
  } catch {
    // There is nothing to take back.
  }
}

/** Keeps what other accounts have staged while the window is loaded anew without this one. */
export async function keepStagedBut(accountId: string): Promise<void> {
  const isOfOther = ({ entry }: WorkspaceRow) => entry.accountId !== accountId;
  try {
    await keep(
      STAGED,
      stagedRows().filter((row) => isShown(row) && isOfOther(row)),
    );
    sessionStorage.setItem(STAGED, 'kept');
  } catch {
    // The browser stores nothing. The account has gone already.
  }
}
