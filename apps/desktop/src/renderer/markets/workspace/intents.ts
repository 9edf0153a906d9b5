import type { GlyphName } from '../../kit/icon.tsx';
import { invoke } from '../../lib/engine.ts';
import type { VenueId } from '../../lib/marketplaces.ts';
import { partsOf } from '../../lib/parts.ts';
import type { WorkspaceEntry } from './entry.ts';

/** The most items that one command may list on CSFloat. */
const CSFLOAT_BATCH = 100;

/** The most members that one command may have. */
const STEAM_BATCH = 1000;

/** One command: its rows are accepted or refused together. */
export interface IntentBatch {
  venue: VenueId;
  kind: 'LIST' | 'CSFLOAT_LIST' | 'REPRICE' | 'CSFLOAT_REPRICE' | 'LISTING_STRATEGY';
  keys: readonly string[];
  /** None where a listing strategy takes the rows. */
  commandId?: string;
  send: () => Promise<unknown>;
}

interface PricedEntry {
  entry: WorkspaceEntry;
  venue: VenueId;
  /** What the seller receives on Steam, and what the buyer pays on CSFloat. */
  cents: number;
  /** In which the trader read the figure. None while the wallet is unread. */
  currency: number | null;
}

/** What tells the two workspaces apart. */
export interface ListingIntent {
  verb: string;
  noun: string;
  icon: GlyphName;
  batches(rows: readonly PricedEntry[]): IntentBatch[];
}

const on = (venue: VenueId, rows: readonly PricedEntry[]) =>
  rows.filter((row) => row.venue === venue);

const keysOf = (rows: readonly PricedEntry[]) => rows.map(({ entry }) => entry.key);

function itemOf({ accountId, localId, name }: WorkspaceEntry) {
  if (localId === null) throw new Error(`${name} is not matched to an item this app holds.`);
  return { accountId, localId };
}

function steamMember({ entry, cents, currency }: PricedEntry) {
  const { row } = entry;
  return {
    ...itemOf(entry),
    ...(row && { quantity: row.quantity }),
    ...(row?.location === 'CASKET' && row.casketId && { sourceCasketId: row.casketId }),
    priceReceiveCents: cents,
    ...(currency !== null && { currency }),
  };
}

/** One command, unless several selections were staged that are too many for one. */
function steamBatches(kind: 'LIST' | 'REPRICE', all: readonly PricedEntry[]): IntentBatch[] {
  return partsOf(on('steam', all), STEAM_BATCH).map((part) => {
    const commandId = crypto.randomUUID();
    const send = async () =>
      invoke({
        type: 'command.submit',
        commandId,
        kind,
        members: part.map(steamMember),
        // Whatever is not free comes back, and keeps nothing else from going out.
        oneByOne: true,
      });
    return { venue: 'steam', kind, keys: keysOf(part), commandId, send };
  });
}

function csfloatListBatches(all: readonly PricedEntry[]): IntentBatch[] {
  return partsOf(on('csfloat', all), CSFLOAT_BATCH).map((part) => {
    const commandId = crypto.randomUUID();
    const send = async () =>
      invoke({
        type: 'csfloat.list',
        commandId,
        members: part.map(({ entry, cents }) => ({ ...itemOf(entry), priceCents: cents })),
      });
    return { venue: 'csfloat', kind: 'CSFLOAT_LIST', keys: keysOf(part), commandId, send };
  });
}

function csfloatRepriceBatch({ entry, cents }: PricedEntry): IntentBatch {
  const { key, accountId, listing, name } = entry;
  const commandId = crypto.randomUUID();
  async function send() {
    if (!listing) throw new Error(`${name} is not listed.`);
    const { listingId } = listing;
    return invoke({ type: 'csfloat.reprice', commandId, accountId, listingId, priceCents: cents });
  }
  return { venue: 'csfloat', kind: 'CSFLOAT_REPRICE', keys: [key], commandId, send };
}

export const LIST_INTENT: ListingIntent = {
  verb: 'List',
  noun: 'item',
  icon: 'tag',
  batches: (rows) => [...steamBatches('LIST', rows), ...csfloatListBatches(rows)],
};

export const REPRICE_INTENT: ListingIntent = {
  verb: 'Reprice',
  noun: 'listing',
  icon: 'pencil',
  batches: (rows) => [
    ...steamBatches('REPRICE', rows),
    ...on('csfloat', rows).map(csfloatRepriceBatch),
  ],
};
