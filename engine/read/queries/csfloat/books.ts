import { z } from 'zod';
import { account } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { associate } from '#engine/db/csfloat/identity.ts';
import { saleEnding } from '#engine/db/csfloat/sales.ts';
import { type Sql, sql } from '#engine/db/sql.ts';
import type { CsfloatBook, CsfloatBookRow, CsfloatPage } from '#shared/answers/csfloat.ts';
import type { CsfloatItem, CsfloatTrade } from '#shared/venues/csfloat.ts';

const PAGE_ROWS = 100;

const bookCursor = z.object({
  accountId: z.string(),
  book: z.string(),
  /** The account's latest read when the first page was answered. */
  snapshot: z.number(),
  after: z.string(),
});

type BookCursor = z.infer<typeof bookCursor>;

const SNAPSHOT = sql`
  SELECT COALESCE(MAX(id), 0) FROM observation INDEXED BY observation_account_surface
  WHERE account_id = ?
`;

export function csfloatPage(
  record: RecordConnection,
  accountId: string,
  book: CsfloatBook,
  cursor?: string | null,
): CsfloatPage {
  const snapshot = record.statement<[string], number>(SNAPSHOT).pluck().get(accountId) as number;
  const from = cursor ? decodeCursor(cursor) : { accountId, book, snapshot, after: '' };
  if (from?.accountId !== accountId || from.book !== book || from.snapshot !== snapshot) {
    return { accountId, book, rows: [], stalePage: true, nextCursor: null };
  }
  const rows = readBook(record, accountId, book, from.after);
  const shown = rows.slice(0, PAGE_ROWS);
  const last = shown.at(-1);
  const more = rows.length > PAGE_ROWS && last !== undefined;
  return {
    accountId,
    book,
    rows: shown,
    stalePage: false,
    nextCursor: more ? encodeCursor({ accountId, book, snapshot, after: last.id }) : null,
  };
}

function encodeCursor(cursor: BookCursor): string {
  return Buffer.from(JSON.stringify(cursor)).toString('base64url');
}

function decodeCursor(text: string): BookCursor | null {
  try {
    return bookCursor.parse(JSON.parse(Buffer.from(text, 'base64url').toString()));
  } catch {
    return null;
  }
}

function readBook(
  record: RecordConnection,
  accountId: string,
  book: CsfloatBook,
  after: string,
): CsfloatBookRow[] {
  const rows = <Row>(query: Sql) =>
    record.statement<unknown[], Row>(query).all(accountId, after, PAGE_ROWS + 1);
  switch (book) {
    case 'inventory':
      return rows<StoredItem>(INVENTORY).map((row) => itemRow(record, accountId, row));
    case 'listings':
      return rows<StoredItem>(LISTINGS).map((row) => itemRow(record, accountId, row));
    case 'sales': {
      const steamId64 = account(record, accountId)?.steam_id64;
      return rows<StoredSale>(SALES).map((row) => ({
        ...saleRow(row),
        reason: row.seller_steam_id === steamId64 ? null : 'Purchase',
        ending: saleEnding(record, accountId, { ...row, trade_id: row.id }),
      }));
    }
    case 'operations':
      return rows<Operation>(OPERATIONS).map(operationRow);
  }
}

interface StoredItem {
  id: string;
  state: string;
  price_cents: number | null;
  item_json: string;
  observed_at: string;
}

const INVENTORY = sql`
  SELECT seen.asset_id AS id, 'inventory' AS state, NULL AS price_cents,
    seen.detail_json AS item_json, walk.finished_at AS observed_at
  FROM asset_evidence AS seen JOIN observation AS walk ON walk.id = seen.last_seen_obs
  WHERE seen.account_id = ? AND seen.asset_id > ? AND seen.source = 'csfloat'
  ORDER BY seen.asset_id LIMIT ?
`;

const LISTINGS = sql`
  SELECT listing.order_id AS id, told.state_word AS state, listing.price_cents, told.item_json,
    walk.finished_at AS observed_at
  FROM venue_order AS listing
  JOIN csfloat_order AS told
    ON told.account_id = listing.account_id AND told.order_id = listing.order_id
  JOIN observation AS walk ON walk.id = told.observation_id
  WHERE listing.account_id = ? AND listing.order_id > ? AND listing.venue = 'csfloat'
    AND listing.side = 'SELL'
  ORDER BY listing.order_id LIMIT ?
`;

function itemRow(record: RecordConnection, accountId: string, row: StoredItem): CsfloatBookRow {
  const item = JSON.parse(row.item_json) as CsfloatItem;
  const localId = associate(record, accountId, item);
  return {
    id: row.id,
    name: item.marketHashName,
    localId,
    state: row.state,
    priceCents: row.price_cents,
    observedAt: row.observed_at,
    deadlineAt: null,
    offerId: null,
    tradable: item.tradable === 1 && localId !== null,
    reason: localId === null ? 'Item identity unresolved' : null,
    ending: null,
  };
}

interface StoredSale {
  id: string;
  local_id: string | null;
  state_word: string;
  seller_steam_id: string;
  data_json: string;
  observation_id: number;
  offer_id: string | null;
  observed_at: string;
}

const SALES = sql`
  SELECT sale.trade_id AS id, sale.local_id, sale.state_word, sale.seller_steam_id,
    sale.data_json, sale.observation_id, sale.offer_id, walk.finished_at AS observed_at
  FROM csfloat_trade AS sale JOIN observation AS walk ON walk.id = sale.observation_id
  WHERE sale.account_id = ? AND sale.trade_id > ?
  ORDER BY sale.trade_id LIMIT ?
`;

function saleRow(row: StoredSale): Omit<CsfloatBookRow, 'reason' | 'ending'> {
  const trade = JSON.parse(row.data_json) as CsfloatTrade;
  return {
    id: row.id,
    name: trade.listing.item.marketHashName,
    localId: row.local_id,
    state: row.state_word,
    priceCents: trade.listing.priceCents,
    observedAt: row.observed_at,
    deadlineAt: trade.deadlineAt,
    offerId: row.offer_id,
    tradable: false,
  };
}

interface Operation {
  id: string;
  kind: string;
  local_id: string | null;
  state: string;
  price_cents: number | null;
  updated_at: string;
  deadline_at: string | null;
  offer_id: string | null;
  reason: string | null;
}

const OPERATIONS = sql`
  SELECT hop.id, hop.kind, hop.local_id, hop.state, hop.updated_at, hop.deadline_at, hop.offer_id,
    hop.reason, COALESCE(
      json_extract(hop.params_json, '$.priceCents'), json_extract(hop.params_json, '$.maxPriceCents')
    ) AS price_cents
  FROM work_step AS hop JOIN command ON command.id = hop.command_id
  WHERE hop.account_id = ? AND hop.id > ? AND command.kind GLOB 'CSFLOAT_*'
  ORDER BY hop.id LIMIT ?
`;

function operationRow(hop: Operation): CsfloatBookRow {
  return {
    id: hop.id,
    name: hop.kind.toLowerCase(),
    localId: hop.local_id,
    state: hop.state,
    priceCents: hop.price_cents,
    observedAt: hop.updated_at,
    deadlineAt: hop.deadline_at,
    offerId: hop.offer_id,
    tradable: false,
    reason: hop.reason,
    ending: null,
  };
}
