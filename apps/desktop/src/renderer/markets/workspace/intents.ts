import type { DesktopCommand } from '#shared/commands/types.ts';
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

function batchOf(
  kind: IntentBatch['kind'],
  venue: VenueId,
  rows: readonly PricedEntry[],
  commandOf: (commandId: string) => DesktopCommand,
): IntentBatch {
  const commandId = crypto.randomUUID();
  const keys = rows.map(({ entry }) => entry.key);
  return { venue, kind, keys, commandId, send: async () => invoke(commandOf(commandId)) };
}

/** One command, unless several selections were staged that are too many for one. */
function steamBatches(kind: 'LIST' | 'REPRICE', all: readonly PricedEntry[]): IntentBatch[] {
  return partsOf(on('steam', all), STEAM_BATCH).map((part) =>
    batchOf(kind, 'steam', part, (commandId) => ({
      type: 'command.submit',
      commandId,
      kind,
      members: part.map(steamMember),
      // Whatever is not free comes back, and keeps nothing else from going out.
      oneByOne: true,
    })),
  );
}

function csfloatListBatches(all: readonly PricedEntry[]): IntentBatch[] {
  return partsOf(on('csfloat', all), CSFLOAT_BATCH).map((part) =>
    batchOf('CSFLOAT_LIST', 'csfloat', part, (commandId) => ({
      type: 'csfloat.list',
      commandId,
      members: part.map(({ entry, cents }) => ({ ...itemOf(entry), priceCents: cents })),
    })),
  );
}

function csfloatRepriceBatch(row: PricedEntry): IntentBatch {
  const { accountId, listing, name } = row.entry;
  return batchOf('CSFLOAT_REPRICE', 'csfloat', [row], (commandId) => {
    if (!listing) throw new Error(`${name} is not listed.`);
    const { listingId } = listing;
    return { type: 'csfloat.reprice', commandId, accountId, listingId, priceCents: row.cents };
  });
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
