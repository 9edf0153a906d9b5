import { createHash } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import { RecordConnection } from '#engine/db/connection.ts';
import { openRecordToRead } from '#engine/db/schema/install.ts';
import { Views } from '#engine/read/views.ts';
import { errorText, isDamagedDatabase } from '#shared/errors.ts';
import { handlersFromRecord } from '../router/from-record.ts';
import type { HeldAccounts } from '../router/held-work.ts';
import type { AnsweredRead, AskedRead } from './record-reader.ts';

// A thread that reads the record for the window. It starts before the record is open, which an
// older version's may take long to become, and so opens it with the first read.

const EMPTY_LOG_MS = 1000;

let now = '';
let held: HeldAccounts = new Map();
let handlers: Map<string, (command: never) => unknown> | undefined;

function openHandlers(): Map<string, (command: never) => unknown> {
  const record = new RecordConnection(openRecordToRead(workerData), () => now);
  setInterval(() => emptyLog(record), EMPTY_LOG_MS);
  const fromRecord = handlersFromRecord(record, new Views(record, record.now), () => held);
  return new Map(Object.entries(fromRecord));
}

/** Done here, it holds up none of the engine's accounts. */
function emptyLog(record: RecordConnection): void {
  try {
    record.emptyLog();
  } catch {
    // The disk may be full or failing. What the log holds is safe there, and this comes again.
  }
}

function answerTo(asked: AskedRead): AnsweredRead {
  const { id, command, known } = asked;
  ({ now, held } = asked);
  try {
    handlers ??= openHandlers();
    const value = handlers.get(command.type)?.(JSON.parse(command.json) as never);
    const json: string | undefined = JSON.stringify(value);
    const text = json === undefined ? undefined : new TextEncoder().encode(json);
    if (text === undefined || known === undefined) return { id, ok: true, text, digest: undefined };
    const digest = createHash('sha256').update(text).digest('hex');
    return { id, ok: true, text: digest === known ? undefined : text, digest };
  } catch (error) {
    return { id, ok: false, error: errorText(error), isDamaged: isDamagedDatabase(error) };
  }
}

parentPort?.on('message', (asked: AskedRead) => {
  const answer = answerTo(asked);
  const handedOver = answer.ok && answer.text ? [answer.text.buffer] : [];
  parentPort?.postMessage(answer, handedOver);
});
