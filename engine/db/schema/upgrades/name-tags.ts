import type { Database } from 'better-sqlite3';
import { openStepStatesSql } from '../alphabets.ts';

const NAMED_KEY =
  /^(fungible:\d+:\d+:)(.*)(:(?:-|[sc][^:]*):(?:-|untradable|(?:locked|protected):\d{4}-[^Z]*Z))$/s;

/** Until now a name tag stood bare in an item's key, and could read like the key of another kind. */
export function quoteNameTags(raw: Database): void {
  const quoted = (key: string) => key.replace(NAMED_KEY, '$1"$2"$3');
  const named = raw
    .prepare<[], { local_id: string; stable_key: string; group_key: string }>(`
      SELECT local_id, stable_key, group_key FROM item
      WHERE unit_kind = 'fungible' AND kit = ''
        AND substr(stable_key, length('fungible:' || def_index || ':' || quality || ':') + 1, 1)
          NOT IN ('-', '"')
    `)
    .all();
  const rename = raw.prepare('UPDATE item SET stable_key = ?, group_key = ? WHERE local_id = ?');
  // A transfer on its way knows its items by their keys.
  const renameSent = raw.prepare(`
    UPDATE work_step SET params_json = replace(params_json, ?, ?)
    WHERE kind = 'SEND' AND state IN ${openStepStatesSql}
  `);
  for (const { local_id, stable_key, group_key } of named) {
    rename.run(quoted(stable_key), quoted(group_key), local_id);
    renameSent.run(JSON.stringify(stable_key), JSON.stringify(quoted(stable_key)));
  }
}
