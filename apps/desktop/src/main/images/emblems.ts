import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { EMBLEM_HOST } from '#shared/images.ts';
import type { Send } from '../fetches/fetches.ts';

/**
 * Takes the maker's emblems from the folder that came with the build, and only those it lacks from
 * the network. An emblem is named after its content, so the two can never differ.
 */
export function withBuiltInEmblems(folder: string, fetchImage: Send): Send {
  return async (url, options) => {
    const { host, pathname } = new URL(url);
    if (host === EMBLEM_HOST && pathname.endsWith('.svg')) {
      const svg = await readFile(join(folder, basename(pathname))).catch(() => null);
      if (svg) return new Response(svg, { headers: { 'Content-Type': 'image/svg+xml' } });
    }
    return fetchImage(url, options);
  };
}
