import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { z } from 'zod';
import { processSuffix, replaceFileSync } from '#shared/files.ts';

const recordSchema = z.object({
  format: z.literal(1),
  userId: z.string().min(1),
  steamId64: z.string().nullable(),
  persona: z.string().nullable(),
  sessionId: z.string().min(1),
  verifiedAt: z.string().refine((instant) => !Number.isNaN(Date.parse(instant))),
});
export type MemberAccountRecord = z.infer<typeof recordSchema>;

/** Remembers who is signed in, and no token. Nothing here waits, so no sign-out comes between. */
export class MemberAccountFile {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  read(): MemberAccountRecord | null {
    try {
      return recordSchema.parse(JSON.parse(readFileSync(this.#file, 'utf8')));
    } catch {
      return null;
    }
  }

  write(record: MemberAccountRecord): void {
    if (!recordSchema.safeParse(record).success) {
      throw new Error('Refusing to write an account record that would not read back');
    }
    mkdirSync(dirname(this.#file), { recursive: true });
    const text = `${JSON.stringify(record, null, 2)}\n`;
    replaceFileSync(this.#file, text, { suffix: processSuffix(), ownerOnly: true });
  }

  delete(): void {
    try {
      rmSync(this.#file, { force: true });
    } catch {
      // Without its token the record signs nobody in, and the next start tries again.
    }
  }
}
