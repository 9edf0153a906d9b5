import { cachedImageUrl } from '#shared/images.ts';
import type { CatalogueEntry } from './entries.ts';

const urls = new WeakMap<CatalogueEntry, string | null>();

/** Where the window finds the picture. Worked out once: a page of rows shows a thousand of them. */
export function pictureOf(entry: CatalogueEntry | null | undefined): string | null {
  if (!entry) return null;
  let url = urls.get(entry);
  if (url === undefined) {
    url = cachedImageUrl(entry.image);
    urls.set(entry, url);
  }
  return url;
}
