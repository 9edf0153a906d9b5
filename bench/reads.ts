import { resolve } from 'node:path';
import { serialize, setFlagsFromString } from 'node:v8';
import { Worker } from 'node:worker_threads';
import type { RecordConnection } from '#engine/db/connection.ts';
import { openRecordToRead } from '#engine/db/schema/install.ts';
import { RecordReaders } from '#engine/kernel/entry/record-reader.ts';
import type { Page } from '#shared/answers/page.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { sentCommandOf } from '#shared/engine-process.ts';

/** Asks the record as the engine has it asked, on a thread of its own. */
export function openReads({ raw, now }: RecordConnection) {
  // The engine's own thread clears its memory this way.
  setFlagsFromString('--no-parallel-scavenge');
  const program = resolve('dist/read-thread.js');
  const readers = new RecordReaders(() => new Worker(program, { workerData: raw.name }));
  const bare = openRecordToRead(raw.name);
  const ask = async (command: RuntimeCommand) => {
    const answer = await readers.ask({
      command: sentCommandOf(command),
      now: now(),
      held: new Map(),
    });
    // What the engine has to do to pass it on.
    serialize({ ...answer });
    return answer;
  };
  return {
    ask,
    /** For the barest SQL. As for those threads, what the engine writes has to be read anew. */
    bare,
    /** Reads one page of a list, and answers what names the next one. */
    async page(command: RuntimeCommand, cursor: string | null): Promise<string | null> {
      const { text } = await ask({ ...command, ...(cursor !== null && { cursor }) });
      const { nextCursor }: Partial<Page<unknown>> = JSON.parse(new TextDecoder().decode(text));
      if (nextCursor === undefined) throw new Error(`A page of ${command.type} went stale.`);
      return nextCursor;
    },
    close() {
      bare.close();
      return readers.close();
    },
  };
}
