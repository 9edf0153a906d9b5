import { ACTION_ORDER, type ActionKind, type ActionVerdict } from './actions.ts';

/** The tabs of the inspector, each with the kinds it covers; the first of them gives the reasons. */
const TABS = {
  LIST: ['LIST', 'CSFLOAT_LIST'],
  STORE: ['STORE'],
  TRANSFER: ['TRANSFER'],
  RETRIEVE: ['RETRIEVE'],
  REPRICE: ['REPRICE'],
  DELIST_TO_STORE: ['DELIST_TO_STORE'],
} as const satisfies Record<string, readonly [ActionKind, ...ActionKind[]]>;

export type ActionTab = keyof typeof TABS;

const TAB_ORDER = Object.keys(TABS) as ActionTab[];

/** Offered as soon as one row takes it: what can be stored is stored. */
const PARTIAL_TABS: readonly ActionTab[] = ['STORE'];

/** One picked row with what it allows. */
export interface JudgedRow {
  row: { localId: string; name: string };
  verdict: ActionVerdict;
}

export interface ActionBlocker {
  count: number;
  /** The first row that stands in the way, by name. */
  first: string;
  reason: string;
}

export interface SelectionVerdict {
  /** What every row allows. */
  allowed: ActionKind[];
  blockers: Partial<Record<ActionKind, ActionBlocker>>;
  /** How many rows must leave a storage unit first, each taking a free slot of the inventory. */
  retrieveFirst: Partial<Record<ActionKind, number>>;
}

export function intersect(rows: readonly JudgedRow[]): SelectionVerdict {
  const verdict: SelectionVerdict = { allowed: [], blockers: {}, retrieveFirst: {} };
  for (const kind of rows.length > 0 ? ACTION_ORDER : []) {
    const blocker = blockerOf(rows, [kind]);
    if (blocker === null) verdict.allowed.push(kind);
    else if (blocker.count < rows.length) verdict.blockers[kind] = blocker;
    const chained = rows.filter((row) => row.verdict.retrieveFirst.includes(kind)).length;
    if (blocker === null && chained > 0) verdict.retrieveFirst[kind] = chained;
  }
  return verdict;
}

export interface TabsVerdict {
  allowed: ActionTab[];
  blockers: Partial<Record<ActionTab, ActionBlocker>>;
}

export function tabsFor(rows: readonly JudgedRow[]): TabsVerdict {
  const verdict: TabsVerdict = { allowed: [], blockers: {} };
  for (const tab of rows.length > 0 ? TAB_ORDER : []) {
    const blocker = blockerOf(rows, TABS[tab]);
    const isTakenBySome = blocker !== null && blocker.count < rows.length;
    if (blocker === null || (isTakenBySome && PARTIAL_TABS.includes(tab)))
      verdict.allowed.push(tab);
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
  const refusal = first.verdict.blocked.find(({ kind }) => kind === kinds[0]);
  return {
    count: offenders.length,
    first: first.row.name || first.row.localId,
    reason: refusal?.reason ?? 'unavailable',
  };
}
