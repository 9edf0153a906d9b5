import { answerCatalogueRequest } from '#catalogue/maker/host.ts';
import table from '#catalogue/maker/items/items.tsv?raw';
import { publishCatalogue } from '#catalogue/maker/publish.ts';
import { allItemRows } from '#catalogue/maker/table.ts';
import type { Send } from '#main/fetches/fetches.ts';
import { CATALOGUE_HOST } from '#shared/hosts.ts';

/**
 * Newer than the copy that comes with the desk, and the same at every start. Count it up when names
 * or drawings change, so that a sandbox that was kept takes them over.
 */
const EDITION = { revision: '2', generatedAt: '2026-01-01T00:00:00.000Z' };

/** The host with the whole game's catalogue and its pictures; it answers for no other. */
export function makerHost(): Send {
  const publish = () => publishCatalogue(allItemRows(table), EDITION);
  let published: ReturnType<typeof publish> | undefined;
  return async (url, options) => {
    if (new URL(url).host !== CATALOGUE_HOST) throw new Error(`no network here: ${url}`);
    // To publish takes half a second, which a desk that has this edition need not wait for.
    const known = new Headers(options?.headers).get('If-None-Match');
    if (known === `"${EDITION.revision}"`) return new Response(null, { status: 304 });
    published ??= publish();
    return answerCatalogueRequest(published, url, options);
  };
}
