import { ACTION_ORDER, type ActionKind, type ActionVerdict, reasonAgainst } from './actions.ts';

/** The tabs of the inspector, each with the kinds it covers; the first of them gives the reasons. */
const GROUP_KINDS = {
  LIST: ['LIST', 'CSFLOAT_LIST'],
  STORE: ['STORE'],
  TRANSFER: ['TRANSFER'],
  RETRIEVE: ['RETRIEVE'],
  REPRICE: ['REPRICE'],
  DELIST_TO_STORE: ['DELIST_TO_STORE'],
} as const satisfies Record<string, readonly [ActionKind, ...ActionKind[]]>;

export type ActionGroup = keyof typeof GROUP_KINDS;

export const GROUP_ORDER = Object.keys(GROUP_KINDS) as ActionGroup[];

/** Offered as soon as one row takes it: what can be stored is stored. */
const PARTIAL_GROUPS: readonly ActionGroup[] = ['STORE'];

/** The tab that covers a kind. */
export function groupOf(kind: ActionKind): ActionGroup {
  return GROUP_ORDER.find((tab) => GROUP_KINDS[tab].some((covered) => covered === kind)) ?? 'LIST';
}

/** One picked row with what it allows. */
interface JudgedRow {
  row: { localId: string; name: string };
  verdict: ActionVerdict;
}

export interface ActionBlocker {
  count: number;
  /** The first row that stands in the way, by name, and which of the rows it is. */
  first: string;
  at: number;
  reason: string;
}

interface SelectionVerdict {
  /** What every row allows. */
  allowed: ActionKind[];
  blockers: Partial<Record<ActionKind, ActionBlocker>>;
  /** How many rows must leave a storage unit first, and the free slots that they need. */
  chains: Partial<Record<ActionKind, { hops: number; slotsNeeded: number }>>;
}

export function intersect(rows: readonly JudgedRow[]): SelectionVerdict {
  const verdict: SelectionVerdict = { allowed: [], blockers: {}, chains: {} };
  for (const kind of rows.length > 0 ? ACTION_ORDER : []) {
    const blocker = blockerOf(rows, [kind]);
    if (blocker === null) verdict.allowed.push(kind);
    else if (blocker.count < rows.length) verdict.blockers[kind] = blocker;
    const chains = rows.flatMap((row) => row.verdict.chains[kind] ?? []);
    if (blocker === null && chains.length > 0) {
      const slotsNeeded = chains.reduce((sum, chain) => sum + chain.slotsNeeded, 0);
      verdict.chains[kind] = { hops: chains.length, slotsNeeded };
    }
  }
  return verdict;
}

interface GroupVerdict {
  allowed: ActionGroup[];
  blockers: Partial<Record<ActionGroup, ActionBlocker>>;
}

export function groupsFor(rows: readonly JudgedRow[]): GroupVerdict {
  const verdict: GroupVerdict = { allowed: [], blockers: {} };
  for (const tab of rows.length > 0 ? GROUP_ORDER : []) {
    const blocker = blockerOf(rows, GROUP_KINDS[tab]);
    const isTakenBySome = blocker !== null && blocker.count < rows.length;
    const isOffered = blocker === null || (isTakenBySome && PARTIAL_GROUPS.includes(tab));
    if (isOffered) verdict.allowed.push(tab);
    if (isTakenBySome) verdict.blockers[tab] = blocker;
  }
  return verdict;
}

/** Who takes none of the kinds, and why the first of them does not take the first kind. */
function blockerOf(
  rows: readonly JudgedRow[],
  kinds: readonly [ActionKind, ...ActionKind[]],
): ActionBlocker | null {
  const offenders = rows.filter(
    ({ verdict }) => !kinds.some((kind) => verdict.allowed.includes(kind)),
  );
  const [first] = offenders;
  if (first === undefined) return null;
  return {
    count: offenders.length,
    first: first.row.name || first.row.localId,
    at: rows.indexOf(first),
    reason: reasonAgainst(first.verdict, kinds[0]) ?? 'unavailable',
  };
}
