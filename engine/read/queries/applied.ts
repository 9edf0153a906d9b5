import { type Sql, sql } from '#engine/db/sql.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { Query } from './paging.ts';

export type AppliedRequirement = NonNullable<InventoryFilter['applied']>[number];

const SLOTS: ReadonlySet<string> = new Set(['sticker-slot', 'charm-slot']);

/**
 * One condition for each requirement on what is applied to a unit. The columns name the unit's
 * account and local id in the query that the conditions stand in.
 */
export function appliedConditions(
  requirements: readonly AppliedRequirement[],
  unit: { accountId: Sql; localId: Sql },
): Query[] {
  const carries = (condition: Sql) => sql`EXISTS (
    SELECT 1 FROM item_accessory AS applied
    WHERE applied.account_id = ${unit.accountId} AND applied.local_id = ${unit.localId}
      AND ${condition}
  )`;
  return requirements.map((requirement) => {
    if ('slot' in requirement) {
      if (!SLOTS.has(requirement.slot)) {
        throw new Error(`Unknown applied slot ${requirement.slot}`);
      }
      return { sql: carries(sql`applied.kind = ?`), params: [requirement.slot] };
    }
    for (const { slot, kitId, highlight } of requirement.kits) {
      const whole = Number.isInteger(kitId) && Number.isInteger(highlight ?? 0);
      if (!SLOTS.has(slot) || !whole) {
        throw new Error('An applied kit names a slot kind and whole-number ids');
      }
    }
    // A kit that names a highlight wants that one; the others take any.
    const list = (kits: typeof requirement.kits) =>
      JSON.stringify(kits.map(({ slot, kitId, highlight }) => [slot, kitId, highlight ?? null]));
    const [exact, any] = [true, false].map((named) =>
      list(requirement.kits.filter(({ highlight }) => (highlight !== undefined) === named)),
    );
    return {
      sql: carries(sql`(
        (applied.kind, applied.kit_id) IN (SELECT value ->> 0, value ->> 1 FROM json_each(?))
        OR (applied.kind, applied.kit_id, applied.highlight) IN (
          SELECT value ->> 0, value ->> 1, value ->> 2 FROM json_each(?)
        )
      )`),
      params: [any, exact],
    };
  });
}
