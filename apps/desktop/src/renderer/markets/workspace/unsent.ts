import { invoke, listAccountsWhenReady } from '../../lib/engine.ts';
import { staged } from './staged.ts';
import { isUnfolded, type WorkspaceRow, type WorkspaceState } from './staging.ts';

const KEPT = 'kestrova.unsent';

type Handed = Record<keyof typeof staged, readonly WorkspaceRow[]>;

const handedIn = ({ rows }: WorkspaceState) => rows.filter(({ state }) => state === 'handed');

let writing = Promise.resolve();

/**
 * What a press has sent waits in the window until the engine has it. This keeps it beyond the window, so
 * that nothing of it is lost without a word when the window closes first.
 */
export function keepHanded(): void {
  const handed: Handed = {
    listing: handedIn(staged.listing.read()),
    reprice: handedIn(staged.reprice.read()),
  };
  writing = writing.then(() => write(handed)).catch(() => {});
}

async function write(handed: Handed): Promise<void> {
  if (Object.values(handed).every(({ length }) => length === 0)) {
    await caches.delete(KEPT);
    return;
  }
  const cache = await caches.open(KEPT);
  await cache.put(`/${KEPT}`, new Response(JSON.stringify(handed)));
}

/** Another engine knows nothing of these items. */
export async function forgetHanded(): Promise<void> {
  await writing;
  await caches.delete(KEPT).catch(() => {});
}

/** Puts what the last window could not hand over any more back into the workspaces, and says so. */
export async function returnUnsent(): Promise<void> {
  const kept = await caches.match(`/${KEPT}`);
  if (!kept) return;
  const handed: Handed = await kept.json();
  // Only an engine that answers can say what it was given.
  await listAccountsWhenReady();
  const commands = new Set(Object.values(handed).flatMap((rows) => rows.map(commandOf)));
  const known = new Set<string | undefined>();
  for (const commandId of commands) if (await isKnown(commandId)) known.add(commandId);
  for (const which of ['listing', 'reprice'] as const) {
    putBack(
      which,
      handed[which].filter((row) => !known.has(commandOf(row))),
    );
  }
  keepHanded();
}

const commandOf = ({ commandId }: WorkspaceRow) => commandId;

/** A row without a command went to a listing strategy, which keeps its own record. */
async function isKnown(commandId: string | undefined): Promise<boolean> {
  if (commandId === undefined) return true;
  try {
    return (await invoke({ type: 'command.read', commandId })).state !== 'REJECTED';
  } catch {
    return false;
  }
}

function putBack(which: keyof typeof staged, rows: readonly WorkspaceRow[]): void {
  const store = staged[which];
  const state = store.read();
  const back = rows
    .filter(({ key }) => !state.rows.some((row) => row.key === key))
    .map((row) => ({
      ...row,
      state: 'refused' as const,
      detail: 'Not sent: the window closed before the engine had it.',
    }));
  if (back.length === 0) return;
  const isCovered = Object.values(staged).some((other) => isUnfolded(other.read()));
  store.publish({ ...state, rows: [...state.rows, ...back], open: state.open || !isCovered });
}
