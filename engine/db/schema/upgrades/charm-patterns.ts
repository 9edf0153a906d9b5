import type { Database } from 'better-sqlite3';

/** Until now charms of one kind counted as alike whatever their patterns, which the game names by 306. */
export function tellCharmPatternsApart(raw: Database): void {
  const told = (column: string) => `replace(${column}, ':-:', ':p=' || charm.pattern || ':')`;
  raw.exec(`
    UPDATE item SET stable_key = ${told('stable_key')}, group_key = ${told('group_key')}
    FROM (
      SELECT local_id AS id, json_extract(attributes_json, '$."306"') AS pattern
      FROM item WHERE def_index = 1355 AND instr(attributes_json, '"306"') > 0
    ) AS charm
    WHERE local_id = charm.id AND charm.pattern IS NOT NULL
  `);
  // A transfer on its way knows its items by their keys.
  raw.exec(`
    UPDATE command_member SET input_json = json_set(input_json, '$.stableKey', charm.stable_key)
    FROM item AS charm
    WHERE charm.def_index = 1355 AND charm.account_id = command_member.account_id
      AND charm.local_id = command_member.local_id AND input_json ->> '$.stableKey' IS NOT NULL
  `);
}
