import { openAsBlob } from 'node:fs';
import { join } from 'node:path';
import type { Send } from '#main/fetches/fetches.ts';

/** The maker's download host: the release policy, feeds and archives that lie in a folder. */
export function downloadHost(folder: string): Send {
  return async (url) => {
    const file = await openAsBlob(join(folder, new URL(url).pathname)).catch(() => null);
    return new Response(file, { status: file ? 200 : 404 });
  };
}
