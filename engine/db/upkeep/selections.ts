import type { RecordConnection } from '#engine/db/connection.ts';
import { later } from '#engine/db/instants.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { deleteDraft } from '#engine/db/work/drafts.ts';

const DAY_MS = 86_400_000;

const OUTDATED = sql`
  SELECT id FROM command
  WHERE kind = 'SELECTION' AND created_at < ? AND id NOT IN (
    SELECT manifest_token FROM command AS user
    WHERE manifest_token IS NOT NULL AND (
      state IN ('ADMITTED', 'RUNNING')
      OR EXISTS (SELECT 1 FROM command_member WHERE command_id = user.id AND state = 'PREPARED')
      OR EXISTS (
        SELECT 1 FROM work_step WHERE command_id = user.id AND state IN ${openStepStatesSql}
      )
    )
  )
`;

const RETIRE = sql`UPDATE command SET preparing = 1 WHERE id = ?`;

const DELETE_SOME = sql`
  DELETE FROM command_member
  WHERE rowid IN (SELECT rowid FROM command_member WHERE command_id = ? LIMIT 1000)
`;

/** Deletes the selections that are a day old and that no unfinished command was made from. */
export function* sweepSelections(record: RecordConnection, now: string): Generator<void, void> {
  const outdated = record.statement<[string], string>(OUTDATED).pluck();
  for (const id of outdated.all(later(now, -DAY_MS))) {
    // Nothing may be made from half a selection, and the next start deletes what is left of one.
    record.statement<[string]>(RETIRE).run(id);
    while (record.statement<[string]>(DELETE_SOME).run(id).changes > 0) yield;
    deleteDraft(record, id);
  }
}
