import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import type { Authority } from '#engine/db/schema/alphabets.ts';
import { adoptCommand } from './commands.ts';
import { insertStep, type NewStep, type StepRow, step } from './steps.ts';

const loneId = (commandId: string): string => `${commandId}:0`;

/** The hop of a command that has only one. */
export function loneStep(record: RecordConnection, commandId: string): StepRow | undefined {
  return step(record, loneId(commandId));
}

/** Writes a command with a single hop. The same command id again answers the hop that is there. */
export function lone(
  record: RecordConnection,
  kind: string,
  input: Omit<NewStep, 'id' | 'commandId' | 'ordinal'>,
  authority: Authority = 'HUMAN',
  commandId: string = randomUUID(),
): StepRow {
  return record.transaction(() => {
    const admitted = loneStep(record, commandId);
    if (admitted !== undefined) return admitted;
    adoptCommand(record, commandId, kind, input.now, authority);
    return insertStep(record, { ...input, id: loneId(commandId), commandId, ordinal: 0 });
  });
}
