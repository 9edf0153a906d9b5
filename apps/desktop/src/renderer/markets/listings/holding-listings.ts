import { useState } from 'react';
import { type HoldingRow, listedVenues } from '../../inventory/holding.ts';
import { selectionKey } from '../../inventory/selection.ts';
import { invoke } from '../../lib/engine.ts';
import { merged } from '../../lib/merged.ts';
import { partsOf } from '../../lib/parts.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { type ListingRow, onListingsChange } from './listing.ts';

/** The most holdings that one question may name. */
const HOLDINGS_LIMIT = 250;
const PAGE_LIMIT = 8;
const PAGE_SIZE = 250;

interface HoldingListings {
  /** By selection key, Steam before CSFloat; none while they are read, and after a failure. */
  byHolding: ReadonlyMap<string, readonly ListingRow[]> | null;
  failed: boolean;
  reason: string | null;
}

const NONE: HoldingListings = { byHolding: new Map(), failed: false, reason: null };
const READING: HoldingListings = { ...NONE, byHolding: null };

type AskedHolding = Pick<HoldingRow, 'accountId' | 'localId' | 'assetId'> & { key: string };

export function questionOf(rows: readonly HoldingRow[]): AskedHolding[] {
  return rows
    .filter((row) => listedVenues(row).length > 0)
    .map((row) => {
      const { accountId, localId, assetId } = row;
      return { key: selectionKey(row), accountId, localId, assetId };
    });
}

function accountsOf(question: readonly AskedHolding[]): string[] {
  return [...new Set(question.map(({ accountId }) => accountId))];
}

async function readListings(question: readonly AskedHolding[]): Promise<ListingRow[]> {
  const rows: ListingRow[] = [];
  for (const part of partsOf(question, HOLDINGS_LIMIT)) rows.push(...(await readPart(part)));
  return rows;
}

async function readPart(question: readonly AskedHolding[]): Promise<ListingRow[]> {
  const command = {
    type: 'listings.page' as const,
    accountIds: accountsOf(question),
    pageSize: PAGE_SIZE,
    filter: { holdings: question.map(({ key: _, ...holding }) => holding) },
  };
  let rows: ListingRow[] = [];
  let cursor: string | null = null;
  let hasRestarted = false;
  for (let count = 0; count < PAGE_LIMIT; count += 1) {
    const next: { cursor?: string } = cursor ? { cursor } : {};
    const page = await invoke({ ...command, ...next });
    if (page.kind !== 'page') {
      if (hasRestarted) throw new Error('The listings could not be read.');
      [rows, cursor, hasRestarted] = [[], null, true];
      continue;
    }
    rows.push(...page.rows);
    cursor = page.nextCursor;
    if (!page.hasNext || !cursor) break;
  }
  return rows;
}

export async function readHoldingListings(
  question: readonly AskedHolding[],
): Promise<HoldingListings> {
  try {
    const listings = (await readListings(question)).sort(
      (one, other) => Number(other.venue === 'STEAM') - Number(one.venue === 'STEAM'),
    );
    const of = ({ accountId, localId, assetId }: AskedHolding) =>
      listings.filter(
        (row) =>
          row.accountId === accountId &&
          (row.localId === localId || (Boolean(assetId) && row.assetId === assetId)),
      );
    return { ...NONE, byHolding: new Map(question.map((holding) => [holding.key, of(holding)])) };
  } catch (error) {
    return { byHolding: null, failed: true, reason: sentenceOf(error) };
  }
}

/** The listings of those holdings that are listed, read again whenever one may have changed. */
export function useHoldingListings(rows: readonly HoldingRow[]): HoldingListings {
  // As text, a new list of the same holdings is the same question.
  const asked = JSON.stringify(questionOf(rows));
  const [known, setKnown] = useState({ asked: '[]', answer: NONE });
  useNewest([asked], (whileNewest) => {
    const question: AskedHolding[] = JSON.parse(asked);
    if (question.length === 0) return;
    const show = whileNewest((answer: HoldingListings) => setKnown({ asked, answer }));
    const read = merged(() => readHoldingListings(question).then(show));
    read();
    return onListingsChange(accountsOf(question), read);
  });
  if (asked === '[]') return NONE;
  return known.asked === asked ? known.answer : READING;
}

export function listingsOf({ byHolding }: HoldingListings, row: HoldingRow): readonly ListingRow[] {
  return byHolding?.get(selectionKey(row)) ?? [];
}
