import type { RefusedMember } from '#shared/answers/commands.ts';
import type { OpenWork } from '#shared/answers/work.ts';
import { withItemNamed } from '../../inventory/named-items.ts';
import { invoke } from '../../lib/engine.ts';
import type { Wallets } from './pricing.ts';
import { staged } from './staged.ts';
import type { WorkspaceRow } from './staged-row.ts';
import { EMPTY, isUnfolded, reduceStaging, type WorkspaceState } from './staging.ts';

const KEPT = 'kestrova.unsent';

type Unsent = Record<keyof typeof staged, readonly WorkspaceRow[]>;

const NOTHING: Unsent = { listing: [], reprice: [] };

/** What the last window left behind, and of which the engine has not said yet whether it has it. */
let asked: Promise<Unsent> | undefined;

/** What this window would leave behind if it closed now. */
let leaving = NOTHING;

let writing = Promise.resolve();

/**
 * What a press has sent waits in the window until the engine has it, and what was refused until its trader
 * has seen it. This keeps both beyond the window, so that no price is lost without a word when it closes.
 */
function keepUnsent(): void {
  const unsentIn = ({ rows }: WorkspaceState) => rows.filter(({ state }) => state !== 'ready');
  const now = {
    listing: unsentIn(staged.listing.read()),
    reprice: unsentIn(staged.reprice.read()),
  };
  const isSame = (['listing', 'reprice'] as const).every(
    (which) =>
      now[which].length === leaving[which].length &&
      now[which].every((row, at) => row === leaving[which][at]),
  );
  if (isSame) return;
  leaving = now;
  // Whoever sends an item again means the newer price, also where that has gone before it was written.
  asked = ofLastWindow().then((last) => ({
    listing: without(last.listing, now.listing),
    reprice: without(last.reprice, now.reprice),
  }));
  writeUnsent();
}

for (const store of Object.values(staged)) store.subscribe(keepUnsent);

function writeUnsent(): Promise<void> {
  writing = writing
    .then(async () => {
      const earlier = await ofLastWindow();
      await write({
        listing: [...earlier.listing, ...leaving.listing],
        reprice: [...earlier.reprice, ...leaving.reprice],
      });
    })
    // The browser stores nothing.
    .catch(() => {});
  return writing;
}

function ofLastWindow(): Promise<Unsent> {
  asked ??= readKept();
  return asked;
}

async function readKept(): Promise<Unsent> {
  try {
    const kept = await caches.match(`/${KEPT}`);
    return (await kept?.json()) ?? NOTHING;
  } catch {
    // What the browser does not give must keep no account from being cleared.
    return NOTHING;
  }
}

async function write(unsent: Unsent): Promise<void> {
  // It stays when it is empty: a browser that ends within seconds may forget one that was just made.
  const cache = await caches.open(KEPT);
  const isEmpty = Object.values(unsent).every(({ length }) => length === 0);
  if (isEmpty) await cache.delete(`/${KEPT}`);
  else await cache.put(`/${KEPT}`, new Response(JSON.stringify(unsent)));
}

function without(rows: readonly WorkspaceRow[], others: readonly WorkspaceRow[]): WorkspaceRow[] {
  const keys = new Set(others.map(({ key }) => key));
  return rows.filter(({ key }) => !keys.has(key));
}

const among = (unsent: Unsent, isMeant: (row: WorkspaceRow) => boolean): Unsent => ({
  listing: unsent.listing.filter(isMeant),
  reprice: unsent.reprice.filter(isMeant),
});

/**
 * Another engine knows nothing of these items, nor does one whose `accountId` was cleared of that account's.
 * They leave the workspaces too, or what still comes in before the window has gone would keep them anew.
 */
export async function forgetHanded(accountId?: string): Promise<void> {
  const isOfOther = ({ entry }: WorkspaceRow) =>
    accountId !== undefined && entry.accountId !== accountId;
  asked = ofLastWindow().then((last) => among(last, isOfOther));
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
  const unsent = await ofLastWindow();
  const rows = Object.values(unsent).flat();
  if (rows.length === 0) return;
  const work = new Map<string, Promise<OpenWork>>();
  const workOf = (accountIds: string[]) => {
    const read = work.get(accountIds.join()) ?? invoke({ type: 'work.open', accountIds });
    work.set(accountIds.join(), read);
    return read;
  };
  const commandIds = [...new Set(rows.map(({ commandId }) => commandId))];
  const told = commandIds.map(async (id) => {
    const sent = rows.filter(({ commandId }) => commandId === id);
    const accountIds = [...new Set(sent.map(({ entry }) => entry.accountId))];
    return [id, await fateOf(id, () => workOf(accountIds))] as const;
  });
  const fates = new Map(await Promise.all(told));
  // Some may have come back or been sent anew meanwhile.
  const left = await ofLastWindow();
  for (const which of ['listing', 'reprice'] as const) {
    putBack(
      which,
      left[which].flatMap((row) => {
        const detail = reasonOf(row, fates.get(row.commandId));
        return detail ? [{ ...row, state: 'refused' as const, detail }] : [];
      }),
      wallets(),
    );
  }
  asked = Promise.resolve(among(left, ({ commandId }) => fates.get(commandId)?.kind === 'untold'));
  await writeUnsent();
}

/** What became of a command that the last window sent. */
type Fate =
  | { kind: 'untold' }
  /** The engine took it on for all but the refused, or for none. */
  | { kind: 'told'; isTaken: boolean; refused: readonly RefusedMember[] };

async function fateOf(
  commandId: string | undefined,
  readWork: () => Promise<OpenWork>,
): Promise<Fate> {
  // A row without a command went to a listing strategy, which keeps its own record.
  if (commandId === undefined) return { kind: 'told', isTaken: false, refused: [] };
  const told = await toldOf(commandId);
  if (told) return told;
  try {
    const { rows } = await readWork();
    const sent = rows.filter((row) => row.commandId === commandId);
    // Open work leaves out what ended a while ago, and an engine may only have failed the first time.
    if (sent.length === 0) {
      return (await toldOf(commandId)) ?? { kind: 'told', isTaken: false, refused: [] };
    }
    const refused = sent.flatMap(({ accountId, localId, memberState, reason }) =>
      memberState === 'REJECTED' && localId && reason ? [{ accountId, localId, reason }] : [],
    );
    const isTaken = sent.some(({ memberState }) => memberState !== 'REJECTED');
    return { kind: 'told', isTaken, refused };
  } catch {
    return { kind: 'untold' };
  }
}

/** Null where the engine does not tell. An engine host says in words of its own that it knows no such command. */
async function toldOf(commandId: string): Promise<Fate | null> {
  try {
    const { state, refused } = await invoke({ type: 'command.read', commandId });
    const isTaken = state !== 'REJECTED';
    return isTaken || refused ? { kind: 'told', isTaken, refused: refused ?? [] } : null;
  } catch {
    return null;
  }
}

/** Why a row comes back; null for one that does not. */
function reasonOf({ entry, detail, commandId }: WorkspaceRow, fate?: Fate): string | null {
  if (fate?.kind !== 'told') return null;
  const { accountId, localId } = entry;
  const refused = fate.refused.find(
    (member) => member.localId === localId && member.accountId === accountId,
  );
  if (refused) return withItemNamed(refused.reason, [entry]);
  // Also where the window was told otherwise, as the answer may have been lost on its way.
  if (fate.isTaken) return null;
  const isLost = commandId !== undefined;
  return detail ?? (isLost ? 'Not sent: the window closed before the engine had it.' : null);
}

function putBack(
  which: keyof typeof staged,
  rows: readonly WorkspaceRow[],
  wallets: Wallets,
): void {
  const store = staged[which];
  // What was set for rows that have all gone is not meant for these.
  const state = store.read().rows.length === 0 ? EMPTY : store.read();
  const back = without(rows, state.rows);
  if (back.length === 0) return;
  const isCovered = Object.values(staged).some((other) => isUnfolded(other.read()));
  const next = { ...state, rows: [...state.rows, ...back], open: isUnfolded(state) || !isCovered };
  store.publish(reduceStaging(next, { kind: 'wallets' }, wallets));
}
