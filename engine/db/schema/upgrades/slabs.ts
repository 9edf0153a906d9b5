import type { Database } from 'better-sqlite3';

/** Until now, slabs with different stickers counted as one kind. The game names the sticker by 321. */
export function tellSlabsApart(raw: Database): void {
  const told = (column: string) =>
    `${column} = replace(${column}, ':' || kit || ':', ':' || kit || ',321=' || slab.sticker || ':')`;
  raw.exec(`
    UPDATE item SET
      kit = kit || ',321=' || slab.sticker, ${told('stable_key')}, ${told('group_key')}
    FROM (
      SELECT local_id AS id, json_extract(attributes_json, '$."321"') AS sticker
      FROM item WHERE def_index = 1355 AND instr(attributes_json, '"321"') > 0
    ) AS slab
    WHERE local_id = slab.id AND slab.sticker IS NOT NULL AND instr(kit, '321=') = 0
  `);
}
