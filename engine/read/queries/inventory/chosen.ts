import type { RecordConnection } from '#engine/db/connection.ts';
import { sql } from '#engine/db/sql.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { valuesOf } from '../query.ts';
import { remembered } from '../remembered.ts';
import { sha256Json } from '../scope.ts';
import {
  hasInventoryFilter,
  hasTimeFilter,
  queryUnits,
  selectUnits,
  type UnitSelection,
  withList,
} from './units.ts';

/** What a request wants of the units, in the terms by which sums of them are remembered. */
export interface Choice {
  filter: InventoryFilter;
  name: string;
  now: string;
  asOf: string | undefined;
}

export function choiceOf(
  request: { filter?: InventoryFilter | undefined; cursor?: string | null | undefined },
  now: string,
): Choice {
  const { filter = {}, cursor } = request;
  const asOf = hasTimeFilter(filter) && !cursor ? now : undefined;
  return { filter, name: sha256Json(filter), now, asOf };
}

const FEW = 2000;

/**
 * The chosen units of one account. A page counts them, orders them and reads them, so few of them are
 * looked for once and named by their row numbers from then on. Those hold while the engine runs: the
 * record is only packed anew before anybody reads it.
 */
export function chosenUnits(
  record: RecordConnection,
  accountId: string,
  { filter, name, now, asOf }: Choice,
): UnitSelection {
  const units = selectUnits([accountId], filter, now);
  if (!hasInventoryFilter(filter)) return units;
  const few = remembered(record, accountId, `units ${name}`, () => findFew(record, units), asOf);
  if (few === null) return units;
  const named = { ...selectUnits([accountId], {}, now), from: sql`few CROSS JOIN item` };
  return withList(
    { ...named, where: { sql: sql`item.rowid = few.number`, params: [] } },
    sql`few AS MATERIALIZED (SELECT value AS number FROM json_each(?))`,
    few,
  );
}

/** The row numbers of the units, unless they are many. */
function findFew(record: RecordConnection, units: UnitSelection): string | null {
  const query = queryUnits(units, sql`item.rowid`, { sql: sql`LIMIT ?`, params: [FEW + 1] });
  const found = valuesOf<number>(record, query);
  return found.length > FEW ? null : JSON.stringify(found);
}
