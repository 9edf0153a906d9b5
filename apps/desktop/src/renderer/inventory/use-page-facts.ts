import { useCallback, useEffect, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { engine, invoke } from '../lib/engine.ts';

const MOST_UNITS = 250;
const UNIT_SURFACES = ['gc-storage-units', 'gc-casket', 'gc-event'];
const CATALOGUE_RETRY_MS = 2000;

/** The storage units of the accounts, read again whenever one may have changed. */
export function useStorageUnits(
  accountIds: readonly string[],
): [units: readonly StorageUnitRow[], readAgain: () => void] {
  const [units, setUnits] = useState<readonly StorageUnitRow[]>([]);
  const [revision, setRevision] = useState(0);
  const readAgain = useCallback(() => setRevision((current) => current + 1), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useEffect(() => {
    let newest = true;
    invoke({ type: 'storage.page', accountIds: [...accountIds], pageSize: MOST_UNITS }).then(
      (page) => newest && page.kind === 'page' && setUnits(page.rows),
      // The names that are known stay.
      () => {},
    );
    return () => {
      newest = false;
    };
  }, [accountIds, revision]);
  useEffect(
    () =>
      engine.subscribeToChanges(({ accountId, surfaces }) => {
        const isAbout = surfaces.some((surface) => UNIT_SURFACES.includes(surface));
        if (isAbout && accountIds.includes(accountId)) readAgain();
      }),
    [accountIds, readAgain],
  );
  return [units, readAgain];
}

export interface NamesStatus {
  revision: string | null;
  /** The catalogue cannot be reached, so names will not come soon. */
  stale: boolean;
}

/** How far the names of items have come. */
export function useNames(): NamesStatus {
  const [names, setNames] = useState<NamesStatus>({ revision: null, stale: false });
  const isKnown = names.revision !== null || names.stale;
  const ask = useCallback(() => {
    invoke({ type: 'catalogue.status' }).then(
      ({ revision, stale }) =>
        setNames((known) =>
          known.revision === revision && known.stale === stale ? known : { revision, stale },
        ),
      () => {},
    );
  }, []);
  useEffect(() => {
    ask();
    return engine.subscribeToChanges(({ surfaces }) => {
      if (surfaces.includes('catalogue')) ask();
    });
  }, [ask]);
  useEffect(() => {
    if (isKnown) return;
    const timer = setInterval(ask, CATALOGUE_RETRY_MS);
    return () => clearInterval(timer);
  }, [isKnown, ask]);
  return names;
}
