import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { sql } from '#engine/db/sql.ts';
import { command, insertCommand, settleCommand } from './commands.ts';

const ACCOUNTS = sql`
  SELECT account_id FROM command_member WHERE command_id = @commandId
  UNION SELECT account_id FROM work_step WHERE command_id = @commandId
`;

// Which of two wishes is the newer one, the order of their commands tells (`newest-wish.ts`). So the part
// comes right behind the rest, and all later commands move on by one.
const MOVE_ON = sql`
  UPDATE command SET rowid = -1 - IIF(id = @partId, @place, rowid) WHERE rowid > @place
`;
const IN_ORDER = sql`UPDATE command SET rowid = -rowid WHERE rowid < 0`;
const PLACE = sql`SELECT rowid FROM command WHERE id = ?`;

const HAND_OVER = [
  sql`UPDATE command_member SET command_id = @partId WHERE command_id = @commandId AND account_id = @accountId`,
  sql`UPDATE work_step SET command_id = @partId WHERE command_id = @commandId AND account_id = @accountId`,
  sql`
    UPDATE item INDEXED BY item_reserved SET reserved_command = @partId
    WHERE account_id = @accountId AND reserved_command IS NOT NULL AND reserved_command = @commandId
  `,
];

/**
 * Makes what a command does on these accounts a command of its own, which can end without the rest.
 * Answers its id: that of the command itself where it is about no other account, and null where it is
 * about none of these.
 */
export function takeApart(
  record: RecordConnection,
  commandId: string,
  accountIds: readonly string[],
): string | null {
  return record.transaction(() => {
    const whole = command(record, commandId);
    const all = record.statement<[object], string>(ACCOUNTS).pluck().all({ commandId });
    const taken = all.filter((accountId) => accountIds.includes(accountId));
    if (whole === undefined || taken.length === 0) return null;
    if (taken.length === all.length) return commandId;
    const partId = randomUUID();
    insertCommand(record, { ...whole, id: partId });
    const place = record.statement<[string], number>(PLACE).pluck().get(commandId);
    record.statement<[object]>(MOVE_ON).run({ partId, place });
    record.statement(IN_ORDER).run();
    for (const accountId of taken) {
      for (const handOver of HAND_OVER) {
        record.statement<[object]>(handOver).run({ partId, commandId, accountId });
      }
      touch(record, accountId, 'command_member');
    }
    settleCommand(record, commandId);
    return partId;
  });
}
