import { readFile } from 'node:fs/promises';
import { extname, join, posix } from 'node:path';
import type { PageResponse } from '#platform/platform.ts';

/** Served by nobody on the network: every request to it is answered from the desk's own files. */
export const WINDOW_ORIGIN = 'https://kestrova.localhost';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.json': 'application/json',
};

/**
 * Beside the policy that the page states itself. Its sandbox leaves out new windows, so that no
 * link and no script can open one.
 */
const CONTENT_SECURITY_POLICY = [
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
].join('; ');

/** Answers the requests of the window's page from the folder that the build filled. */
export function windowFiles(folder: string): (url: string) => Promise<PageResponse> {
  return async (url) => {
    // A path from the root stays below the folder, however many steps up it holds. Not so by the
    // rules of Windows, which take what follows two slashes for the name of a machine.
    const path = posix.normalize(decodeURIComponent(new URL(url).pathname).replaceAll('\\', '/'));
    const type = TYPES[extname(path)];
    const missing = { status: 404, headers: {}, body: null };
    if (!type) return missing;
    try {
      const body = await readFile(join(folder, path));
      return {
        status: 200,
        headers: {
          'content-type': type,
          'content-security-policy': CONTENT_SECURITY_POLICY,
          'x-content-type-options': 'nosniff',
          'cache-control': 'no-store',
        },
        body,
      };
    } catch {
      return missing;
    }
  };
}
