/*
 * Turns the market's price snapshot from the snake_case of the wire into typed rows, or answers
 * with the reason why it could not. A body that came as an array of byte pieces passes through
 * parsePriceDocument unread; readPriceDocument later joins and decodes it and then puts it through
 * the same check that other answers get at once. That check goes from the header down to the rows
 * and stops at the first thing that does not fit. Refusals are returned as values, so callers look
 * at the kind.
 */
import { isObject, parseJson } from '#shared/json.ts';
import { type BookLevel, countIn, type Parsed, unknown } from '#shared/venues/order-book.ts';

const PRICE_SNAPSHOT_SCHEMA = 1;
export const PRICE_ROW_MAX_BIDS = 5;

/** The top of every order book of the Steam market, in US cents, as the maker publishes it hourly. */
export interface PriceSnapshot {
  venue: 'steam';
  currency: 'USD';
  schema: number;
  generatedAt: string;
  exportedAt: string;
  fxAsOf: string;
  rows: PriceRow[];
}

export interface PriceRow {
  name: string;
  lowestAskCents: number | null;
  highestBidCents: number | null;
  askUnits: number;
  bidUnits: number;
  bids: BookLevel[];
  asOf: string;
  /** Steam has no market for the name. */
  absent: boolean;
  median7dCents: number | null;
  median30dCents: number | null;
  volume30d: number | null;
}

/** The pieces that the maker's 10 MB of text came in, unread; or what a made-up market holds. */
export type PriceDocument = Uint8Array<ArrayBuffer>[] | PriceSnapshot;

/**
 * With status 200 an array is taken for the byte pieces without a look inside, so 'ok' here says
 * only that something came. Its content is judged in readPriceDocument.
 */
export function parsePriceDocument(status: number, body: unknown): Parsed<PriceDocument> {
  return status === 200 && Array.isArray(body)
    ? { kind: 'ok', value: body }
    : parsePriceSnapshot(status, body);
}

/** Takes some tenths of a second. */
export function readPriceDocument(document: PriceDocument): Parsed<PriceSnapshot> {
  if (!Array.isArray(document)) return { kind: 'ok', value: document };
  // The pieces are joined before they are decoded, since a UTF-8 character of several bytes may be
  // cut between two of them and would come out spoiled if each were decoded alone.
  const body = parseJson(new TextDecoder().decode(Buffer.concat(document)));
  return body === undefined ? unknown('the body is not JSON') : parsePriceSnapshot(200, body);
}

/** One bad row refuses the whole document: whatever spoiled it may have spoiled others unseen. */
export function parsePriceSnapshot(status: number, body: unknown): Parsed<PriceSnapshot> {
  if (status === 404) return { kind: 'absent' };
  if (status !== 200) return unknown(`HTTP ${status}`);
  if (!isObject(body)) return unknown('not an object');
  const { venue, currency, schema, items, count } = body;
  if (venue !== 'steam') return unknown('venue is not steam');
  if (currency !== 'USD') return unknown('currency is not USD');
  if (schema !== PRICE_SNAPSHOT_SCHEMA) {
    return unknown(`schema ${schema} is not ${PRICE_SNAPSHOT_SCHEMA}`);
  }
  const { generated_at: generatedAt, exported_at: exportedAt, fx_as_of: fxAsOf } = body;
  // Only their being strings is checked; none is parsed as a date here.
  if (!isText(generatedAt) || !isText(exportedAt) || !isText(fxAsOf)) {
    return unknown('a timestamp is missing');
  }
  if (!Array.isArray(items)) return unknown('items missing');
  // A document may leave out its count, but one that is given must agree: count 3 with 2 items is
  // refused, and so is the text "2".
  if (count !== undefined && count !== items.length) {
    return unknown(`count ${count} does not match ${items.length} items`);
  }
  const byName = new Map<string, PriceRow>();
  for (const [index, item] of items.entries()) {
    const row = parsePriceRow(item);
    if (!row) return unknown(`item ${index} did not parse`);
    // The price table has venue and name as its key and takes rows by plain INSERT, so a second
    // row of one name would fail there.
    if (byName.has(row.name)) return unknown(`${row.name} appears twice`);
    byName.set(row.name, row);
  }
  const rows = [...byName.values()];
  return { kind: 'ok', value: { venue, currency, schema, generatedAt, exportedAt, fxAsOf, rows } };
}

function parsePriceRow(item: unknown): PriceRow | null {
  if (!isObject(item)) return null;
  const { name, absent, as_of: asOf } = item;
  if (!isText(name) || name === '' || typeof absent !== 'boolean' || !isText(asOf)) return null;
  const optional = [
    item.lowest_ask,
    item.highest_bid,
    item.median_7d,
    item.median_30d,
    item.volume_30d,
  ];
  // Null is a valid answer for these five, but countIn also gives null for a value that it
  // refuses. The two are told apart here, because the calls below can no longer do it.
  if (optional.some((field) => field !== null && countIn(field) === null)) return null;
  const askUnits = countIn(item.ask_units);
  const bidUnits = countIn(item.bid_units);
  const bids = bidsIn(item.bids);
  if (askUnits === null || bidUnits === null || !bids) return null;

  const lowestAskCents = countIn(item.lowest_ask);
  const highestBidCents = countIn(item.highest_bid);
  // The first bid must be the highest: bids of [[120, 3], [118, 1]] need a highest_bid of 120.
  // Without bids any highest_bid passes.
  if (bids[0] && bids[0].priceCents !== highestBidCents) return null;
  // With the check above, this leaves an absent row no bids either, since the first would have to
  // equal a null. Medians and volume may still be there.
  if (absent && (lowestAskCents !== null || highestBidCents !== null)) return null;
  return {
    name,
    lowestAskCents,
    highestBidCents,
    askUnits,
    bidUnits,
    bids,
    asOf,
    absent,
    median7dCents: countIn(item.median_7d),
    median30dCents: countIn(item.median_30d),
    volume30d: countIn(item.volume_30d),
  };
}

function bidsIn(field: unknown): BookLevel[] | null {
  if (!Array.isArray(field) || field.length > PRICE_ROW_MAX_BIDS) return null;
  const bids: BookLevel[] = [];
  for (const pair of field) {
    if (!Array.isArray(pair) || pair.length !== 2) return null;
    const priceCents = countIn(pair[0]);
    const quantity = countIn(pair[1]);
    if (priceCents === null || quantity === null) return null;
    // Prices may stay level or fall, never rise: 120, 118, 118 passes, and 120, 118, 119 is
    // refused at 119. The first pair has none before it and is compared with itself, which passes.
    if (priceCents > (bids.at(-1)?.priceCents ?? priceCents)) return null;
    bids.push({ priceCents, quantity });
  }
  return bids;
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
