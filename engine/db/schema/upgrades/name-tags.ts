import type { Database } from 'better-sqlite3';

const NAMED_KEY =
  /^(fungible:\d+:\d+:)(.*)(:(?:-|[sc][^:]*):(?:-|untradable|(?:locked|protected):\d{4}-[^Z]*Z))$/s;

/** Until now a name tag stood bare in an item's key, and could read like the key of another kind. */
export function quoteNameTags(raw: Database): void {
  const quoted = (key: string) => key.replace(NAMED_KEY, '$1"$2"$3');
  const named = raw
    .prepare<[], Record<'account_id' | 'local_id' | 'stable_key' | 'group_key', string>>(`
      SELECT account_id, local_id, stable_key, group_key FROM item
      WHERE unit_kind = 'fungible' AND kit = ''
        AND substr(stable_key, length('fungible:' || def_index || ':' || quality || ':') + 1, 1)
          NOT IN ('-', '"')
    `)
    .all();
  const rename = raw.prepare('UPDATE item SET stable_key = ?, group_key = ? WHERE local_id = ?');
  // A transfer on its way knows its items by their keys.
  const renameSent = raw.prepare(`
    UPDATE command_member SET input_json = json_set(input_json, '$.stableKey', ?)
    WHERE local_id = ? AND account_id = ? AND input_json ->> '$.stableKey' IS NOT NULL
  `);
  for (const { account_id, local_id, stable_key, group_key } of named) {
    rename.run(quoted(stable_key), quoted(group_key), local_id);
    renameSent.run(quoted(stable_key), local_id, account_id);
  }
}
