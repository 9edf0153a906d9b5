import type { Store } from '../../lib/store.ts';
import { type Fates, readFates, refusalOf } from './fates.ts';
import type { Wallets } from './pricing.ts';
import { isDockOpen, keep, readKept, staged, stagedRows, workspaceOf } from './staged.ts';
import type { WorkspaceRow } from './staged-row.ts';
import { EMPTY, isUnfolded, reduceStaging, type WorkspaceState } from './staging.ts';

const UNSENT = 'kestrova.unsent';

/** What the last window left behind, and of which the engine has not said yet whether it has it. */
let asked: Promise<readonly WorkspaceRow[]> | undefined;

/** What this window would leave behind if it closed now. */
let leaving: readonly WorkspaceRow[] = [];

let writing = Promise.resolve();

/**
 * What a press has sent waits in the window until the engine has it, and what was refused until its trader
 * has seen it. This keeps both beyond the window, so that no price is lost without a word when it closes.
 */
function keepUnsent(): void {
  const now = stagedRows().filter(({ state }) => state !== 'ready');
  if (now.length === leaving.length && now.every((row, at) => row === leaving[at])) return;
  leaving = now;
  // Whoever sends an item again means the newer price, also where that has gone before it was written.
  asked = ofLastWindow().then((last) => without(last, now));
  writeUnsent();
}

for (const store of Object.values(staged)) store.subscribe(keepUnsent);

function writeUnsent(): Promise<void> {
  writing = writing
    .then(async () => {
      const earlier = await ofLastWindow();
      await keep(UNSENT, [...earlier, ...leaving]);
    })
    // The browser stores nothing.
    .catch(() => {});
  return writing;
}

function ofLastWindow(): Promise<readonly WorkspaceRow[]> {
  asked ??= readKept(UNSENT);
  return asked;
}

function without(rows: readonly WorkspaceRow[], others: readonly WorkspaceRow[]): WorkspaceRow[] {
  const keys = new Set(others.map(({ key }) => key));
  return rows.filter(({ key }) => !keys.has(key));
}

/**
 * Another engine knows nothing of these items, nor does one whose `accountId` was cleared of that account's.
 * They leave the workspaces too, or what still comes in before the window has gone would keep them anew.
 */
export async function forgetHanded(accountId?: string): Promise<void> {
  const isOfOther = ({ entry }: WorkspaceRow) =>
    accountId !== undefined && entry.accountId !== accountId;
  asked = ofLastWindow().then((last) => last.filter(isOfOther));
  for (const store of Object.values(staged)) {
    const state = store.read();
    store.publish({ ...state, rows: state.rows.filter(isOfOther) });
  }
  await writeUnsent();
}

/**
 * Puts what the last window could not hand over any more back into the workspaces, and what was refused,
 * and says so. Only an engine that answers can tell. What it has not told of is asked about when it
 * answers again. A figure comes back only into the currency it was typed in, so `wallets` tells those of now.
 */
export async function returnUnsent(wallets: () => Wallets): Promise<void> {
  const rows = await ofLastWindow();
  if (rows.length === 0) return;
  const fates = await readFates(rows);
  // Some may have come back or been sent anew meanwhile.
  const left = await ofLastWindow();
  const back = left.flatMap((row) => {
    const detail = reasonOf(row, fates);
    return detail ? [{ ...row, state: 'refused' as const, detail }] : [];
  });
  for (const store of Object.values(staged)) {
    const rows = back.filter((row) => workspaceOf(row) === store);
    putBack(store, rows, wallets());
  }
  asked = Promise.resolve(left.filter(({ commandId }) => !fates.get(commandId)));
  await writeUnsent();
}

/** Why a row comes back; null for one that does not. */
function reasonOf({ entry, detail, commandId }: WorkspaceRow, fates: Fates): string | null {
  const fate = fates.get(commandId);
  if (!fate) return null;
  const refusal = refusalOf(entry, fate.refused);
  // The window may have been told otherwise, as the answer may have been lost on its way.
  if (refusal || fate.isTaken) return refusal ?? null;
  const isLost = commandId !== undefined;
  return detail ?? (isLost ? 'Not sent: the window closed before the engine had it.' : null);
}

function putBack(
  store: Store<WorkspaceState>,
  rows: readonly WorkspaceRow[],
  wallets: Wallets,
): void {
  // What was set for rows that have all gone is not meant for these.
  const state = store.read().rows.length === 0 ? EMPTY : store.read();
  const back = without(rows, state.rows);
  if (back.length === 0) return;
  const open = isUnfolded(state) || !isDockOpen();
  const next = { ...state, rows: [...state.rows, ...back], open };
  store.publish(reduceStaging(next, { kind: 'wallets' }, wallets));
}
