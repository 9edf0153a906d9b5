import { z } from 'zod';

const LONGEST_CURSOR = 4096;

const pageCursor = z.object({
  binding: z.string(),
  after: z.array(z.union([z.string(), z.number()])).max(10),
});

export type CursorValue = string | number;

/** Where a list goes on, whatever has moved since: the question it answers and the last row's place. */
type PageCursor = z.infer<typeof pageCursor>;

export function encodePageCursor({ binding, after }: PageCursor): string {
  return Buffer.from(JSON.stringify({ binding, after })).toString('base64url');
}

export function decodePageCursor(text: string): PageCursor {
  if (text.length > LONGEST_CURSOR) throw new Error('cursor is too large');
  try {
    return pageCursor.parse(JSON.parse(Buffer.from(text, 'base64url').toString()));
  } catch {
    throw new Error('cursor is malformed');
  }
}
