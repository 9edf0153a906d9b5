import type { RecordConnection } from '#engine/db/connection.ts';
import { releaseUnit } from '#engine/db/holdings/allocations.ts';
import { setCommandMember } from './commands.ts';
import { hops, type StepRow, settleStep, stopLater } from './steps.ts';

/** Stops a hop with the later ones of its item, and the member when nothing else became of it. */
export function stopChain(
  record: RecordConnection,
  hop: StepRow,
  reason: string,
  observationId: number | null,
  now: string,
): void {
  const { command_id: commandId, account_id: accountId, local_id: localId } = hop;
  record.transaction(() => {
    settleStep(record, hop.id, 'STOPPED', observationId, now, reason);
    stopLater(record, hop, now, reason);
    if (localId === null || hops(record, hop).some(({ state }) => state !== 'STOPPED')) return;
    setCommandMember(record, commandId, accountId, localId, { state: 'STOPPED' });
    releaseUnit(record, accountId, localId, commandId);
  });
}
