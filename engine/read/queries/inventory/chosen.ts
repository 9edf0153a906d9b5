import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { valuesOf } from '../query.ts';
import { recalled, remembered } from '../remembered.ts';
import { sha256Json } from '../scope.ts';
import { type HeldKind, numbersOf, readKinds } from './held.ts';
import { type Sieve, sieveOf, sieveOfNumbers } from './sieve.ts';
import {
  hasInventoryFilter,
  hasTimeFilter,
  hasWearFilter,
  queryUnits,
  selectUnits,
  type UnitSelection,
  withList,
} from './units.ts';

// The page opens on all that the accounts hold, and a trader then searches it again and again. SQLite
// would go through every unit for each search. So what was read for that first summary stays in
// memory, at some 150 bytes a unit, and searches sieve it for as long as the account has not moved.

const EVERYTHING = 'everything held';

export interface InventoryPageRequest {
  accountIds: readonly string[];
  pageSize?: number | undefined;
  sort?: 'localId' | 'defIndex' | 'keys' | 'kinds' | 'float' | 'seen' | undefined;
  /** Match keys, or match keys with their wear band, in the order their units shall have. */
  keyOrder?: readonly string[] | undefined;
  direction?: 'asc' | 'desc' | undefined;
  cursor?: string | null | undefined;
  filter?: InventoryFilter | undefined;
}

/** What a request wants of the units, in the terms by which sums of them are remembered. */
export interface Choice {
  filter: InventoryFilter;
  name: string;
  now: string;
  asOf: string | undefined;
  /** Absent where only the record can tell what is chosen. */
  sieve: Sieve | null;
}

export function choiceOf(
  request: Pick<InventoryPageRequest, 'filter' | 'cursor'>,
  now: string,
): Choice {
  const { filter = {}, cursor } = request;
  const asOf = hasTimeFilter(filter) && !cursor ? now : undefined;
  return { filter, name: sha256Json(filter), now, asOf, sieve: sieveOf(filter, now) };
}

/** Whether the chosen units of one account can be had without asking the record. */
export function isAtHand(record: RecordConnection, accountId: string, { sieve }: Choice): boolean {
  return sieve !== null && recalled(record, accountId, EVERYTHING) !== undefined;
}

/** Those units by kind, if so. */
function kindsAtHand(
  record: RecordConnection,
  accountId: string,
  { sieve }: Choice,
): HeldKind[] | null {
  const everything = recalled<HeldKind[]>(record, accountId, EVERYTHING);
  return (everything && sieve?.(everything)) ?? null;
}

const MANY_KINDS = 5000;

/** Whether few units pass the filter, or an index leads to them. */
function isNarrow(filter: InventoryFilter): boolean {
  const { matchKeys, casketId, listed, lock, applied } = filter;
  return (
    (matchKeys !== undefined && matchKeys.length < MANY_KINDS) ||
    casketId !== undefined ||
    listed === true ||
    lock !== undefined ||
    Boolean(applied?.length) ||
    hasWearFilter(filter)
  );
}

/** The chosen units of one account by kind. */
export function chosenKinds(
  record: RecordConnection,
  accountId: string,
  choice: Choice,
): HeldKind[] {
  const { filter, now, sieve } = choice;
  const read = (wanted: InventoryFilter) =>
    readKinds(record, accountId, selectUnits([accountId], wanted, now));
  // Where most units are looked at anyway, all of them are read, also for what is asked next.
  const everything = isNarrow(filter)
    ? recalled<HeldKind[]>(record, accountId, EVERYTHING)
    : remembered(record, accountId, EVERYTHING, () => read({}));
  if (!everything) return read(filter);
  if (!hasInventoryFilter(filter)) return everything;
  // What only the record can tell, it tells by row numbers: the units need not be read again.
  return (sieve ?? sieveOfNumbers(numbersOf(record, selectUnits([accountId], filter, now))))(
    everything,
  );
}

/** Reads all that the account holds into memory, unless it is there. */
export function holdEverything(record: RecordConnection, accountId: string, now: string): void {
  chosenKinds(record, accountId, choiceOf({}, now));
}

const FEW = 2000;

/**
 * The chosen units of one account, to be queried. A page counts them, orders them and reads them, so
 * few of them are looked for once and named by their row numbers from then on.
 */
export function chosenUnits(
  record: RecordConnection,
  accountId: string,
  choice: Choice,
): UnitSelection {
  const few = fewUnits(record, accountId, choice);
  return few === null
    ? selectUnits([accountId], choice.filter, choice.now)
    : unitsNumbered([few], choice.now);
}

/** Those of several accounts: the few of all of them together, and the many of each by themselves. */
export function chosenParts(
  record: RecordConnection,
  accounts: readonly string[],
  choice: Choice,
): UnitSelection[] {
  const few: string[] = [];
  const parts = accounts.flatMap((account) => {
    const own = fewUnits(record, account, choice);
    if (own === null) return [selectUnits([account], choice.filter, choice.now)];
    few.push(own);
    return [];
  });
  return few.length > 0 ? [unitsNumbered(few, choice.now), ...parts] : parts;
}

/** The row numbers of the account's chosen units, unless they are many. */
function fewUnits(record: RecordConnection, accountId: string, choice: Choice): string | null {
  if (!hasInventoryFilter(choice.filter)) return null;
  const find = () => findFew(record, accountId, choice);
  return remembered(record, accountId, `units ${choice.name}`, find, choice.asOf);
}

/** The units with the row numbers of those lists. */
function unitsNumbered(lists: readonly string[], now: string): UnitSelection {
  const named = { ...selectUnits([], {}, now), from: sql`few CROSS JOIN item` };
  return withList(
    { ...named, where: { sql: sql`item.rowid = few.number`, params: [] } },
    sql`few AS MATERIALIZED (
      SELECT unit.value AS number FROM json_each(?) AS list CROSS JOIN json_each(list.value) AS unit
    )`,
    `[${lists.join()}]`,
  );
}

/** The row numbers of the units, unless they are many. */
function findFew(record: RecordConnection, accountId: string, choice: Choice): string | null {
  const lookUp = () => {
    const units = selectUnits([accountId], choice.filter, choice.now);
    const query = queryUnits(units, sql`item.rowid`, { sql: sql`LIMIT ?`, params: [FEW + 1] });
    return valuesOf<number>(record, query);
  };
  const atHand = kindsAtHand(record, accountId, choice);
  const found = atHand?.flatMap(({ units }) => units.map(({ number }) => number)) ?? lookUp();
  return found.length > FEW ? null : JSON.stringify(found);
}
