import type { VenueId } from '../../lib/marketplaces.ts';
import { parseMoney } from '../../lib/money/format.ts';
import type { WorkspaceEntry } from './entry.ts';
import { currencyOfRow, dollars, type Figure, type Money, type Wallets } from './pricing.ts';
import type { AppliedStrategy } from './strategies.ts';

/** A figure and what it counts in. In other money it would be another price. */
interface StagedFigure extends Figure {
  money: Money | null;
}

export interface WorkspaceRow extends StagedFigure {
  key: string;
  entry: WorkspaceEntry;
  venues: readonly VenueId[];
  venue: VenueId;
  isAsked?: boolean;
  /** Priced by its own controls, so a price for every row passes it by. */
  ownPrice: boolean;
  /** The marketplace that its price was worked out for; none for a figure that a person typed. */
  workedFor: VenueId | null;
  ownVenue: boolean;
  /** Grows with each send: by one for what is sent, by two for what stays. Left out, it is 0. */
  behind?: number;
  /** A handed row is out of sight until its send is answered. */
  state: 'ready' | 'handed' | 'refused';
  /** Why it was refused. */
  detail: string | null;
  /** The command that it was handed over with. */
  commandId?: string;
  /** Null: it chose to have none. Left out: it chose nothing. */
  listingStrategy?: string | null;
  ownListingStrategy: boolean;
}

/** A listing strategy for every row, or with no id none for every row. */
export interface BulkListingStrategy {
  id: string | null;
  /** Left out, it lists on any venue. */
  venues?: readonly VenueId[];
}

interface WorkspaceBulk extends StagedFigure {
  venue: VenueId | null;
  open: boolean;
  applied: AppliedStrategy | null;
  /** How many rows did not take the figure, because they are in another currency. */
  skipped: number;
  /** How many did not take it, because others were picked for it. */
  passedBy: number;
  listingStrategy?: BulkListingStrategy;
}

export interface WorkspaceState {
  rows: readonly WorkspaceRow[];
  open: boolean;
  bulk: WorkspaceBulk;
}

/** What a buyer would pay, and how the row stood for which it was worked out. */
export interface WorkedPrice extends StagedFigure {
  cents: number;
  venue: VenueId;
}

export type StagingAction =
  | { kind: 'stage'; entries: readonly WorkspaceEntry[] }
  /** What the staged listings stand at now. */
  | { kind: 'listed'; entries: readonly WorkspaceEntry[] }
  | { kind: 'drop'; key: string }
  | { kind: 'accept'; keys: readonly string[] }
  | { kind: 'hand'; keys: readonly string[]; commandIds?: ReadonlyMap<string, string> }
  /** `covered`: another dock is open, and this one would unfold over what is typed there. */
  | { kind: 'refuse'; keys: readonly string[]; reason: string; covered?: boolean }
  | ({ kind: 'price'; key: string } & Figure)
  | { kind: 'venue'; key: string; venue: VenueId }
  | ({ kind: 'spread' } & Figure)
  | { kind: 'route'; venue: VenueId }
  | { kind: 'listingStrategy'; key: string; strategy: string | null | undefined }
  | { kind: 'listingStrategyAll'; strategy: BulkListingStrategy | undefined }
  | { kind: 'priced'; applied: AppliedStrategy; prices: ReadonlyMap<string, WorkedPrice> }
  | { kind: 'bulkOpen'; open: boolean }
  /** The wallets were read again. */
  | { kind: 'wallets' }
  | { kind: 'apply' | 'fold' | 'reveal' | 'close' };

export const BULK_EMPTY: WorkspaceBulk = {
  price: '',
  basis: 'receive',
  money: null,
  venue: null,
  open: false,
  applied: null,
  skipped: 0,
  passedBy: 0,
};

export const EMPTY: WorkspaceState = { rows: [], open: false, bulk: BULK_EMPTY };

export function isShown({ state }: WorkspaceRow): boolean {
  return state !== 'handed';
}

/** It has a price of its own, and not only the one that its item is listed at. */
export function isTyped({ price, entry }: Pick<WorkspaceRow, 'price' | 'entry'>): boolean {
  return price !== '' && price !== entry.seed?.price;
}

/** Without a row to show, an open workspace has no dock. */
export function isUnfolded({ open, rows }: WorkspaceState): boolean {
  return open && rows.some(isShown);
}

function firstVenue({ venues }: WorkspaceEntry): VenueId {
  return venues.includes('steam') ? 'steam' : (venues[0] ?? 'steam');
}

export function seed(entry: WorkspaceEntry): WorkspaceRow {
  return {
    key: entry.key,
    entry,
    venues: entry.venues,
    venue: firstVenue(entry),
    ...(entry.seed ?? { price: '', basis: 'receive', money: null }),
    ownPrice: false,
    workedFor: null,
    ownVenue: false,
    state: 'ready',
    detail: null,
    ownListingStrategy: false,
  };
}

function restage(row: WorkspaceRow, entry: WorkspaceEntry, wallets: Wallets): WorkspaceRow {
  // A figure that only said what the listing stood at would now read as a new price to send.
  const { seed: opened } = row.entry;
  const isUntouched = !row.isAsked && row.price === opened?.price && row.basis === opened.basis;
  const newer = inWallet(
    { ...row, ...(isUntouched && entry.seed), entry, venues: entry.venues },
    wallets,
  );
  return entry.venues.includes(row.venue)
    ? newer
    : { ...routed(newer, firstVenue(entry), wallets), ...UNPRICED, ownVenue: false };
}

const UNPRICED = { price: '', ownPrice: false, workedFor: null };

/** Every row was sent to a marketplace that does not take this one. What was asked for there is no price for another. */
export function isStranded(
  { venues, ownVenue }: Pick<WorkspaceRow, 'venues' | 'ownVenue'>,
  { venue }: Pick<WorkspaceBulk, 'venue'>,
): boolean {
  return venue !== null && !ownVenue && !venues.includes(venue);
}

/** A figure does not follow its row into another currency: 10.00 in dollars is no 10.00 in yen. */
function inMoney(row: WorkspaceRow, money: Money): WorkspaceRow {
  return row.money === money ? row : { ...row, money, ...UNPRICED };
}

/** Nor does what one marketplace pays follow it to another, where the item may go for a third more. */
function routed(row: WorkspaceRow, venue: VenueId, wallets: Wallets): WorkspaceRow {
  const isOfOther = row.workedFor !== null && row.workedFor !== venue;
  const moved = { ...row, venue, ...(isOfOther && UNPRICED) };
  return inMoney(moved, moneyOn(row, venue, wallets));
}

/** Steam may have changed the wallet's currency. One that is only known now is what the figure was typed in. */
function inWallet(row: WorkspaceRow, wallets: Wallets): WorkspaceRow {
  const money = moneyOn(row, row.venue, wallets);
  if (row.money === money) return row;
  return typeof row.money === 'number' ? inMoney(row, money) : { ...row, money };
}

export function listsOn({ venues }: Pick<BulkListingStrategy, 'venues'>, venue: VenueId): boolean {
  return venues?.includes(venue) ?? true;
}

export function bulkVenueOf({ bulk, rows }: WorkspaceState): VenueId {
  return bulk.venue ?? (rows.some(({ venues }) => venues.includes('steam')) ? 'steam' : 'csfloat');
}

function moneyOn(row: WorkspaceRow, venue: VenueId, wallets: Wallets): Money {
  const there = venue === row.venue ? row : { ...row, venue, money: null };
  return currencyOfRow(there, wallets) ?? row.entry.accountId;
}

/**
 * The rows that a price for every row is for: those staged last on the accounts in view. What stayed behind
 * when others were sent may be worth a hundred times as much, or not be meant for sale now.
 */
export function pickedRows({ rows }: WorkspaceState, wallets: Wallets): WorkspaceRow[] {
  const hidden = new Set(wallets.flatMap((one) => (one.isOutOfView ? one.accountId : [])));
  const inView = rows.filter((row) => isShown(row) && !hidden.has(row.entry.accountId));
  const least = inView.reduce((low, { behind = 0 }) => Math.min(low, behind), Infinity);
  return inView.filter(({ behind = 0 }) => behind === least);
}

/**
 * What the figure for every row is in: the money of the rows on its venue that it is for, if they share one.
 * While none is there, that of the rows as "Apply to all rows" would leave them.
 */
function bulkMoneyOf(state: WorkspaceState, wallets: Wallets): Money | null {
  const venue = bulkVenueOf(state);
  const picked = pickedRows(state, wallets);
  const shown = picked.length > 0 ? picked : state.rows.filter(isShown);
  const there = shown.filter((row) => row.venue === venue);
  const [money = null, ...others] = new Set(
    (there.length > 0 ? there : shown).map((row) =>
      moneyOn(row, row.venues.includes(venue) ? venue : row.venue, wallets),
    ),
  );
  return others.length === 0 ? money : null;
}

/** The currency beside the figure for every row. */
export function bulkCurrencyOf(state: WorkspaceState, wallets: Wallets): number | null {
  const money = bulkMoneyOf(state, wallets);
  return typeof money === 'number' ? money : null;
}

export function reduceStaging(
  state: WorkspaceState,
  action: StagingAction,
  wallets: Wallets,
): WorkspaceState {
  const next = after(inWallets(state, wallets), action, wallets);
  if (next.bulk.price === '' || next.bulk.money === bulkMoneyOf(next, wallets)) return next;
  // The rows that a press has just passed by are still told of.
  const skipped = action.kind === 'apply' ? next.bulk.skipped : 0;
  return withBulk(next, { price: '', skipped, passedBy: 0 });
}

function inWallets(state: WorkspaceState, wallets: Wallets): WorkspaceState {
  const rows = state.rows.map((row) => inWallet(row, wallets));
  if (rows.every((row, at) => row === state.rows[at])) return state;
  const next = { ...state, rows };
  return typeof state.bulk.money === 'string'
    ? withBulk(next, { money: bulkMoneyOf(next, wallets) })
    : next;
}

function after(state: WorkspaceState, action: StagingAction, wallets: Wallets): WorkspaceState {
  switch (action.kind) {
    case 'stage':
      return staged(state, action.entries, wallets);
    case 'listed':
      return listed(state, action.entries, wallets);
    case 'drop':
      return without(state, [action.key]);
    case 'hand':
      return handed(state, action.keys, action.commandIds);
    case 'accept':
      return without(state, action.keys);
    case 'refuse':
      return changed(
        { ...state, open: isUnfolded(state) || !action.covered },
        among(action.keys),
        () => ({ state: 'refused', detail: action.reason }),
      );
    case 'price': {
      const { price, basis } = action;
      return changed(state, among([action.key]), () => ({
        price,
        basis,
        isAsked: true,
        ownPrice: true,
        workedFor: null,
      }));
    }
    case 'venue':
      return changed(state, among([action.key]), (row) => ({
        ...routed(row, action.venue, wallets),
        ownVenue: true,
      }));
    case 'spread':
      return spread(
        withBulk(state, {
          price: action.price,
          basis: action.basis,
          money: bulkMoneyOf(state, wallets),
          applied: null,
        }),
        pickedRows(state, wallets),
        (row) => !row.ownPrice,
      );
    case 'route':
      return changed(
        withBulk(state, { venue: action.venue, applied: null }),
        (row) => isShown(row) && !row.ownVenue,
        (row) => (isStranded(row, action) ? UNPRICED : routed(row, action.venue, wallets)),
      );
    case 'listingStrategy':
      return changed(state, among([action.key]), () => ({
        listingStrategy: action.strategy,
        ownListingStrategy: action.strategy !== undefined,
      }));
    case 'listingStrategyAll':
      return changed(
        withBulk(state, { listingStrategy: action.strategy }),
        (row) =>
          isShown(row) && !row.ownListingStrategy && listsOn(action.strategy ?? {}, row.venue),
        () => ({ listingStrategy: action.strategy?.id }),
      );
    case 'apply':
      return appliedToAll(state, wallets);
    case 'priced':
      return priced(state, action.applied, action.prices);
    case 'bulkOpen':
      return withBulk(state, { open: action.open });
    case 'fold':
      return state.open ? { ...state, open: false } : state;
    case 'reveal':
      return state.open ? state : { ...state, open: true };
    case 'wallets':
      return state;
    case 'close':
      return EMPTY;
  }
}

type RowTest = (row: WorkspaceRow) => boolean;

function among(keys: readonly string[]): RowTest {
  const wanted = new Set(keys);
  return ({ key }) => wanted.has(key);
}

function changed(
  state: WorkspaceState,
  isMeant: RowTest,
  change: (row: WorkspaceRow) => Partial<WorkspaceRow>,
): WorkspaceState {
  const rows = state.rows.map((row) => (isMeant(row) ? { ...row, ...change(row) } : row));
  return { ...state, rows };
}

function without(state: WorkspaceState, keys: readonly string[]): WorkspaceState {
  const isGone = among(keys);
  return { ...state, rows: state.rows.filter((row) => !isGone(row)) };
}

function handed(
  state: WorkspaceState,
  keys: readonly string[],
  commandIds?: ReadonlyMap<string, string>,
): WorkspaceState {
  const isSent = among(keys);
  const rows = state.rows.map((row): WorkspaceRow => {
    const { key, behind = 0 } = row;
    if (!isSent(row)) return { ...row, behind: behind + 2 };
    const commandId = commandIds?.get(key);
    return { ...row, behind: behind + 1, state: 'handed', detail: null, commandId };
  });
  return { ...state, rows };
}

function withBulk(state: WorkspaceState, change: Partial<WorkspaceBulk>): WorkspaceState {
  return { ...state, bulk: { ...state.bulk, ...change } };
}

function staged(
  state: WorkspaceState,
  entries: readonly WorkspaceEntry[],
  wallets: Wallets,
): WorkspaceState {
  const bulk = state.rows.length === 0 ? BULK_EMPTY : state.bulk;
  const rows = new Map(state.rows.map((row) => [row.key, row]));
  // What was left is still selected, and may only have come along with what is picked now.
  const isPickedAgain = entries.every(({ key }) => rows.has(key));
  for (const entry of new Map(entries.map((given) => [given.key, given])).values()) {
    const row = rows.get(entry.key);
    if (row === undefined) rows.set(entry.key, joining(seed(entry), bulk, wallets));
    else if (isShown(row)) {
      const newer = restage(row, entry, wallets);
      rows.set(entry.key, isPickedAgain ? { ...newer, behind: 0 } : newer);
    }
  }
  return { rows: [...rows.values()], open: true, bulk };
}

/** A row that nothing has changed for stays the same one, and is not drawn anew. */
function listed(
  state: WorkspaceState,
  entries: readonly WorkspaceEntry[],
  wallets: Wallets,
): WorkspaceState {
  const factsOf = (entry: WorkspaceEntry) => JSON.stringify([entry.listed, entry.heldUntil]);
  const newer = new Map(entries.map((entry) => [entry.key, entry]));
  const rows = state.rows.map((row) => {
    const entry = newer.get(row.key);
    const isSame = !entry || !isShown(row) || factsOf(entry) === factsOf(row.entry);
    return isSame ? row : restage(row, entry, wallets);
  });
  return rows.every((row, at) => row === state.rows[at]) ? state : { ...state, rows };
}

/** A row that comes later goes where every row was sent. */
function joining(row: WorkspaceRow, { venue }: WorkspaceBulk, wallets: Wallets): WorkspaceRow {
  const goesAlong = venue !== null && row.venues.includes(venue);
  return inWallet(goesAlong ? routed(row, venue, wallets) : row, wallets);
}

/** Writes the figure for every row on those of the picked that are free for it and in its currency. */
function spread(
  state: WorkspaceState,
  picked: readonly WorkspaceRow[],
  isFree: RowTest,
): WorkspaceState {
  const { price, basis, money } = state.bulk;
  const takes = (row: WorkspaceRow) => isShown(row) && isFree(row) && !isStranded(row, state.bulk);
  const meant = picked.filter(takes);
  const taking = new Set(meant.filter((row) => row.money === money));
  const isBlank = price.trim() === '';
  return changed(
    withBulk(state, {
      skipped: isBlank ? 0 : meant.length - taking.size,
      passedBy: isBlank ? 0 : state.rows.filter(takes).length - meant.length,
    }),
    (row) => taking.has(row),
    () => ({ price, basis, isAsked: true, ownPrice: false, workedFor: null }),
  );
}

function appliedToAll(state: WorkspaceState, wallets: Wallets): WorkspaceState {
  const venue = bulkVenueOf(state);
  const { price, money, listingStrategy: strategy } = state.bulk;
  const next = changed(withBulk(state, { applied: null }), isShown, (row) => {
    const moved = row.venues.includes(venue) ? routed(row, venue, wallets) : row;
    return {
      ...moved,
      ...(isStranded({ ...row, ownVenue: false }, state.bulk) && UNPRICED),
      ownVenue: false,
      ...(strategy &&
        listsOn(strategy, moved.venue) && {
          listingStrategy: strategy.id,
          ownListingStrategy: false,
        }),
    };
  });
  const isPrice = parseMoney(price, typeof money === 'number' ? money : null) !== null;
  return isPrice ? spread(next, next.rows, () => true) : next;
}

/** A row that was moved or priced by hand while its curve was read keeps what the person chose. */
function priced(
  state: WorkspaceState,
  applied: AppliedStrategy,
  prices: ReadonlyMap<string, WorkedPrice>,
): WorkspaceState {
  const kept: string[] = [];
  const rows = state.rows.map((row): WorkspaceRow => {
    const worked = prices.get(row.key);
    if (worked === undefined || !isShown(row)) return row;
    const isAsBefore = (['venue', 'price', 'basis', 'money'] as const).every(
      (is) => worked[is] === row[is],
    );
    if (isAsBefore) {
      return {
        ...row,
        price: dollars(worked.cents),
        basis: 'buyer',
        isAsked: true,
        ownPrice: false,
        workedFor: row.venue,
      };
    }
    kept.push(row.key);
    return row;
  });
  const counted: AppliedStrategy =
    kept.length === 0
      ? applied
      : {
          ...applied,
          priced: applied.priced - kept.length,
          skipped: [...applied.skipped, ['changed meanwhile', kept]],
        };
  return withBulk({ ...state, rows }, { price: '', skipped: 0, passedBy: 0, applied: counted });
}
