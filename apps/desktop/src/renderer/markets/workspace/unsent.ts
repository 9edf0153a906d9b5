import type { RefusedMember } from '#shared/answers/commands.ts';
import { withItemNamed } from '../../inventory/named-items.ts';
import { invoke } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { staged } from './staged.ts';
import { isUnfolded, type WorkspaceRow, type WorkspaceState } from './staging.ts';

const KEPT = 'kestrova.unsent';

type Handed = Record<keyof typeof staged, readonly WorkspaceRow[]>;

const NOTHING: Handed = { listing: [], reprice: [] };

/** What the last window had handed over, and of which the engine has not said yet whether it has it. */
let asked: Promise<Handed> | undefined;

/** What is on its way, and what was refused meanwhile: who closes the window now may not have seen that. */
const handedIn = ({ rows }: WorkspaceState) =>
  rows.some(({ state }) => state === 'handed') ? rows.filter(({ state }) => state !== 'ready') : [];

let writing = Promise.resolve();

/**
 * What a press has sent waits in the window until the engine has it. This keeps it beyond the window, so
 * that nothing of it is lost without a word when the window closes first.
 */
export function keepHanded(): void {
  const listing = handedIn(staged.listing.read());
  const reprice = handedIn(staged.reprice.read());
  writing = writing
    .then(async () => {
      const earlier = await ofLastWindow();
      await write({
        listing: [...earlier.listing, ...listing],
        reprice: [...earlier.reprice, ...reprice],
      });
    })
    .catch(() => {});
}

function ofLastWindow(): Promise<Handed> {
  asked ??= caches.match(`/${KEPT}`).then((kept) => kept?.json() ?? NOTHING);
  return asked;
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
  asked = Promise.resolve(NOTHING);
  await writing;
  await caches.delete(KEPT).catch(() => {});
}

/**
 * Puts what the last window could not hand over any more back into the workspaces, and what the engine
 * refused after it had closed, and says so. Only an engine that answers can tell. What it has not told
 * of is asked about when it answers again.
 */
export async function returnUnsent(): Promise<void> {
  const handed = await ofLastWindow();
  const rows = Object.values(handed).flat();
  if (rows.length === 0) return;
  const fates = new Map<string | undefined, Fate>();
  for (const id of new Set(rows.map(({ commandId }) => commandId))) fates.set(id, await fateOf(id));
  for (const which of ['listing', 'reprice'] as const) {
    putBack(
      which,
      handed[which].flatMap((row) => {
        const detail = reasonOf(row, fates.get(row.commandId));
        return detail ? [{ ...row, state: 'refused' as const, detail }] : [];
      }),
    );
  }
  const isUntold = ({ commandId }: WorkspaceRow) => fates.get(commandId)?.kind === 'untold';
  asked = Promise.resolve({
    listing: handed.listing.filter(isUntold),
    reprice: handed.reprice.filter(isUntold),
  });
  keepHanded();
}

/** What became of a command that the last window sent. */
type Fate =
  | { kind: 'untold' }
  /** The engine took it on for all but the refused, or for none. */
  | { kind: 'told'; isTaken: boolean; refused: readonly RefusedMember[] };

async function fateOf(commandId: string | undefined): Promise<Fate> {
  // A row without a command went to a listing strategy, which keeps its own record.
  if (commandId === undefined) return { kind: 'told', isTaken: true, refused: [] };
  try {
    const { state, refused = [] } = await invoke({ type: 'command.read', commandId });
    return { kind: 'told', isTaken: state !== 'REJECTED', refused };
  } catch (error) {
    const isUnknown = sentenceOf(error).startsWith('Unknown command');
    return isUnknown ? { kind: 'told', isTaken: false, refused: [] } : { kind: 'untold' };
  }
}

/** Why a row comes back; null for one that does not. */
function reasonOf({ entry, detail }: WorkspaceRow, fate: Fate | undefined): string | null {
  if (fate?.kind !== 'told') return null;
  if (detail !== null) return detail;
  const { accountId, localId } = entry;
  const refused = fate.refused.find(
    (member) => member.localId === localId && member.accountId === accountId,
  );
  if (refused) return withItemNamed(refused.reason, [entry]);
  return fate.isTaken ? null : 'Not sent: the window closed before the engine had it.';
}

function putBack(which: keyof typeof staged, rows: readonly WorkspaceRow[]): void {
  const store = staged[which];
  const state = store.read();
  const back = rows.filter(({ key }) => !state.rows.some((row) => row.key === key));
  if (back.length === 0) return;
  const isCovered = Object.values(staged).some((other) => isUnfolded(other.read()));
  store.publish({ ...state, rows: [...state.rows, ...back], open: state.open || !isCovered });
}
