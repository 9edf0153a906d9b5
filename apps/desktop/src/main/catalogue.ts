import { join } from 'node:path';
import type { SyncResult } from '#catalogue/catalogue-index.ts';
import { ItemCatalogue } from '#catalogue/item-catalogue.ts';
import { CatalogueSource } from '#catalogue/source.ts';
import { CATALOGUE_HOST } from '#shared/hosts.ts';
import type { ShellFetches } from './fetches/fetches.ts';

const TIMEOUT_MS = 45_000;
const HOUR_MS = 60 * 60_000;

interface CatalogueStart {
  userData: string;
  /** The folder that the build filled with a first copy of the catalogue. */
  firstCopy: string;
  fetches: Pick<ShellFetches, 'catalogueFetch' | 'csfloatSchemaFetch'>;
  hasMaker: boolean;
  /** Tells the window that names and pictures may have changed. */
  announce(): void;
}

/** Opens the catalogue and keeps it up with the maker and with CSFloat, all in the background. */
export function startCatalogue({
  userData,
  firstCopy,
  fetches,
  hasMaker,
  announce,
}: CatalogueStart): ItemCatalogue {
  const catalogue = new ItemCatalogue({
    userData,
    source: new CatalogueSource({
      language: 'en',
      fetch: fetches.catalogueFetch,
      timeoutMs: TIMEOUT_MS,
    }),
    fetchCsfloatSchema: fetches.csfloatSchemaFetch,
    firstCopy: join(firstCopy, 'generation.json'),
  });

  const refreshKinds = async () => {
    try {
      const result = await catalogue.refreshCsfloatKinds();
      if (result.kind === 'applied') announce();
      if (result.kind === 'unreachable') {
        console.warn('CSFloat schema unavailable; the last copy stands', result.detail);
      }
    } catch (error) {
      console.warn('CSFloat schema refresh failed', error);
    }
  };
  const start = async () => {
    try {
      await catalogue.open();
      // Rows that were drawn while the catalogue was still being read have no names yet.
      announce();
      void refreshKinds();
      setInterval(refreshKinds, HOUR_MS).unref();
      if (hasMaker) report(await catalogue.sync());
    } catch (error) {
      console.warn('Catalogue sync failed', error);
    }
    announce();
  };
  void start();
  return catalogue;
}

function report(result: SyncResult): void {
  console.info('Catalogue sync', result);
  if (result.kind === 'applied' || result.kind === 'current') return;
  if (result.kind === 'unreachable' && result.detail.includes('HTML error page')) {
    console.warn(
      `Catalogue sync blocked: a web filter or proxy answered ${CATALOGUE_HOST} with an HTML page. ` +
        'Allow that host, then restart.',
    );
    return;
  }
  console.warn('Catalogue sync did not apply', result);
}
