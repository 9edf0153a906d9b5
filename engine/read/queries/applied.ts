import { type Sql, sql } from '#engine/db/sql.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { Query } from './query.ts';

type AppliedRequirement = NonNullable<InventoryFilter['applied']>[number];

const SLOTS: ReadonlySet<string> = new Set(['sticker-slot', 'charm-slot']);

/** What an accessory, called `applied`, has to be for each requirement. */
function wantedAccessories(requirements: readonly AppliedRequirement[]): Query[] {
  return requirements.map((requirement) => {
    if ('slot' in requirement) {
      if (!SLOTS.has(requirement.slot)) {
        throw new Error(`Unknown applied slot ${requirement.slot}`);
      }
      return { sql: sql`applied.kind = ?`, params: [requirement.slot] };
    }
    for (const { slot, kitId, highlight } of requirement.kits) {
      const whole = Number.isInteger(kitId) && Number.isInteger(highlight ?? 0);
      if (!SLOTS.has(slot) || !whole) {
        throw new Error('An applied kit names a slot kind and whole-number ids');
      }
    }
    // A kit that names a highlight wants that one; the others take any.
    const list = (named: boolean) =>
      JSON.stringify(
        requirement.kits
          .filter(({ highlight }) => (highlight !== undefined) === named)
          .map(({ slot, kitId, highlight }) => [slot, kitId, highlight]),
      );
    return {
      sql: sql`(
        (applied.kind, applied.kit_id) IN (SELECT value ->> 0, value ->> 1 FROM json_each(?))
        OR (applied.kind, applied.kit_id, applied.highlight) IN (
          SELECT value ->> 0, value ->> 1, value ->> 2 FROM json_each(?)
        )
      )`,
      params: [list(false), list(true)],
    };
  });
}

/**
 * One condition for each requirement on what is applied to a unit, for queries over few rows. The
 * columns name the unit's account and local id there.
 */
export function appliedAccessoryClauses(
  requirements: readonly AppliedRequirement[],
  unit: { accountId: Sql; localId: Sql },
): Query[] {
  return wantedAccessories(requirements).map(({ sql: wanted, params }) => ({
    sql: sql`EXISTS (
      SELECT 1 FROM item_accessory AS applied
      WHERE applied.account_id = ${unit.accountId} AND applied.local_id = ${unit.localId}
        AND ${wanted}
    )`,
    params,
  }));
}

/** The same for a whole inventory: the local ids of all that carry it, for each requirement. */
export function carriersOf(requirements: readonly AppliedRequirement[], accounts: Sql): Query[] {
  return wantedAccessories(requirements).map(({ sql: wanted, params }) => ({
    sql: sql`
      SELECT applied.local_id FROM item_accessory AS applied
      WHERE applied.account_id IN ${accounts} AND ${wanted}
    `,
    params,
  }));
}
