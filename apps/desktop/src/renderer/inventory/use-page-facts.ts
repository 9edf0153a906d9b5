import { useCallback, useEffect, useRef, useState } from 'react';
import type { InventoryPage, StorageUnitRow } from '#shared/answers/inventory.ts';
import type { StalePage } from '#shared/answers/page.ts';
import { engine, invoke, onChange } from '../lib/engine.ts';
import { merged, REST_MS } from '../lib/merged.ts';
import { useNewest } from '../lib/use-newest.ts';
import { readStorageUnits } from './read-units.ts';

const UNIT_SURFACES = ['gc-storage-units', 'gc-casket', 'gc-event'];
const ITEM_SURFACES = ['gc-inventory', 'gc-casket'];
const CATALOGUE_RETRY_MS = 2000;
const GATHER_MS = 300;

/** The storage units of the accounts, read again whenever one may have changed. */
export function useStorageUnits(
  accountIds: readonly string[],
): [units: readonly StorageUnitRow[], readAgain: () => void] {
  const [units, setUnits] = useState<readonly StorageUnitRow[]>([]);
  const [revision, setRevision] = useState(0);
  const readAgain = useCallback(() => setRevision((current) => current + 1), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads anew
  useNewest([accountIds, revision], (whileNewest) => {
    readStorageUnits(accountIds).then(
      whileNewest((read) => read !== null && setUnits(read)),
      // The names that are known stay.
      () => {},
    );
  });
  useChanges(accountIds, UNIT_SURFACES, readAgain);
  return [units, readAgain];
}

/** `surfaces` and `listener` stay the same from draw to draw. */
function useChanges(
  accountIds: readonly string[],
  surfaces: readonly string[],
  listener: () => void,
): void {
  useEffect(() => onChange(surfaces, listener, accountIds), [accountIds, surfaces, listener]);
}

/**
 * Lists do not move by themselves under a trader's hand. Only one that began empty fills while the
 * desk looks into a new account, until the first press or key on what has come.
 */
export function useFirstLook(
  accountIds: readonly string[],
): [look: number, onListed: (quantity: number) => void] {
  const [look, setLook] = useState(0);
  const list = useRef({ isEmpty: false, follows: false });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    const touch = () => {
      if (!list.current.isEmpty) list.current.follows = false;
    };
    const events = ['pointerdown', 'keydown', 'wheel'] as const;
    for (const event of events) window.addEventListener(event, touch, { passive: true });
    return () => {
      for (const event of events) window.removeEventListener(event, touch);
      clearTimeout(timer.current);
    };
  }, []);
  const readAgain = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => {
      if (list.current.follows) setLook((current) => current + 1);
    }, GATHER_MS);
  }, []);
  useChanges(accountIds, ITEM_SURFACES, readAgain);
  const onListed = useCallback((quantity: number) => {
    const isEmpty = quantity === 0;
    list.current = { isEmpty, follows: isEmpty || list.current.follows };
  }, []);
  return [look, onListed];
}

export type ListRead = Promise<InventoryPage<unknown> | StalePage>;

/** The accounts of a list, and the state in which it shows them. */
interface ShownList {
  accountIds: readonly string[];
  readState: typeof revisionsOf;
  state: string;
}

async function revisionsOf(accountIds: readonly string[]): Promise<string> {
  return (await engine.readPortfolio(accountIds)).map(({ itemsRevision }) => itemsRevision).join();
}

/** An engine host tells no revisions, but how much there is, and at which prices. */
async function amountsOf(accountIds: readonly string[]): Promise<string> {
  const [holdings, { states, money }] = await Promise.all([
    engine.readPortfolio(accountIds),
    invoke({ type: 'listings.summary', accountIds: [...accountIds] }),
  ]);
  return JSON.stringify([holdings.map(({ counts }) => counts), states, money]);
}

/**
 * Whether what the accounts hold has changed since their list was read: it stands still under a
 * trader's hand, and shows an item that was sold meanwhile as if it were there. Hand each read of
 * the list to the second part.
 */
export function useChangedSince(
  accountIds: readonly string[],
): [isOld: boolean, onRead: (read: ListRead) => void] {
  const [isOld, setIsOld] = useState(false);
  const latest = useRef<Promise<ShownList | undefined>>(undefined);
  const onRead = useCallback(
    (read: ListRead) => {
      // Until a read brings a page, and where it brings none, the list shows what it did.
      const before = latest.current;
      const shown = read
        .then(async (list) => {
          if (list.kind !== 'page') return before;
          if (latest.current === shown) setIsOld(false);
          const { itemsRevisions } = list;
          return itemsRevisions
            ? { accountIds, readState: revisionsOf, state: itemsRevisions.join() }
            : { accountIds, readState: amountsOf, state: await amountsOf(accountIds) };
        })
        .catch(() => before);
      latest.current = shown;
    },
    [accountIds],
  );
  useEffect(() => {
    const compare = merged(async () => {
      const read = latest.current;
      // A notice may overtake the list, which then knows of that change already.
      const shown = await read;
      if (!shown) return;
      const now = await shown.readState(shown.accountIds);
      if (latest.current === read) setIsOld(now !== shown.state);
    }, REST_MS);
    return engine.subscribeToChanges((notice) => {
      if (accountIds.includes(notice.accountId)) compare();
    });
  }, [accountIds]);
  return [isOld, onRead];
}

interface NamesStatus {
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
        setNames((known) => ({ revision: revision ?? known.revision, stale })),
      () => {},
    );
  }, []);
  useEffect(() => {
    ask();
    return onChange(['catalogue'], ask);
  }, [ask]);
  useEffect(() => {
    if (isKnown) return;
    const timer = setInterval(ask, CATALOGUE_RETRY_MS);
    return () => clearInterval(timer);
  }, [isKnown, ask]);
  return names;
}
