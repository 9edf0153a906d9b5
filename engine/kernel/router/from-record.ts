import type { RecordConnection } from '#engine/db/connection.ts';
import type { Views } from '#engine/read/views.ts';
import type { SentCommand } from '#shared/engine-process.ts';
import type { Handlers } from './handlers.ts';
import type { HeldAccounts } from './held-work.ts';
import { inventoryHandlers } from './inventory.ts';
import { readHandlers } from './reads.ts';
import { recordHandlers } from './records.ts';

/** A command that the record answers, with all that the answer depends on beside the record. */
export interface RecordRead {
  command: SentCommand;
  now: string;
  held: HeldAccounts;
  /** The digest of an answer that whoever asks has already. */
  known?: string | undefined;
}

/**
 * An answer as JSON, which whoever passes it on need not read. The text is absent where it stands for
 * nothing, and where its digest is the known one. It comes in bytes, since a thread hands those over,
 * where a long text would be made anew on the thread that takes it.
 */
export class JsonAnswer {
  constructor(
    readonly text: Uint8Array<ArrayBuffer> | undefined,
    readonly digest: string | undefined,
  ) {}
}

/**
 * Every command that the record alone answers. They change nothing, so any connection will do:
 * the desk has two for them, each on a thread of its own, and a test the engine's.
 */
export function handlersFromRecord(
  record: RecordConnection,
  views: Views,
  heldAmong: (accountIds: readonly string[]) => HeldAccounts,
) {
  return {
    ...inventoryHandlers(views),
    ...readHandlers(views, heldAmong),
    ...recordHandlers(record, views),
  } satisfies Handlers;
}
