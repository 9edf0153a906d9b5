/*
 * Builds a simulated market with a connected desk for tests, and hands out helpers that act on it
 * and read what came of it. `openMarketDesk` furnishes the market, connects, and looks twice
 * before it returns, so the rifles are already in the database; `openListedDesk` adds a standing
 * listing through the same path. The helpers share one `rig`, with its clock and database.
 */
import { randomUUID } from 'node:crypto';
import { VenueOrders } from '#engine/db/orders/venue-orders.ts';
import { WorkSteps } from '#engine/db/work/work-steps.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import type { SimulatedMarket } from '#sandbox/steam/market/market.ts';
import { openRig } from '#sandbox/testing.ts';
import type { SimulatedWeb } from '#sandbox/web/simulated-web.ts';
import type { CommandOf } from '#shared/commands/types.ts';

export const SECOND = 1000;
export const MINUTE = 60 * SECOND;
export const accountId = 'anna';
export const RIFLE = '101';

type Submit = CommandOf<'command.submit'>;

/**
 * Turns a missing row into an error at the place of the lookup, rather than an undefined that
 * fails somewhere later.
 */
function found<Thing>(thing: Thing | undefined): Thing {
  if (thing === undefined) throw new Error('The desk lacks what this test counts on.');
  return thing;
}

/** For so many looks, none of Steam's pages tells of a wallet. */
export function hideWallet(web: SimulatedWeb, looks = 999): void {
  for (const route of ['market-wallet', 'market-billing']) web.arrange(route, 'down', looks);
}

/** Anna's desk with three rifles, connected, after it has read what `furnish` put on her market. */
export async function openMarketDesk(furnish: (market: SimulatedMarket) => void = () => {}) {
  const items = [RIFLE, '102', '103'].map((id) => steamItem(id, 7));
  const rig = openRig(steamAccount(accountId, 1, { items }));
  const { market, web } = rig.world;
  // Set before `furnish` runs, which can therefore turn it on again.
  market.account(accountId).confirms.listings = false;
  furnish(market);
  await rig.connect();
  const lookAtAll = async () => {
    await rig.clock.forward(SECOND);
    await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
  };
  await lookAtAll();
  await lookAtAll();

  const localId = (assetId = RIFLE) =>
    found(rig.database.itemByAssetId(accountId, assetId)).local_id;
  // Looked up once, after the looks have stored the items; `found` throws here if they have not.
  const rifleId = localId();
  const rows = <Row = unknown>(query: string) => rig.database.raw.prepare(query).all() as Row[];
  return {
    rig,
    market,
    web,
    localId,
    lookAtAll,
    rows,
    book: () => new VenueOrders(rig.database),
    /** A walk of the listings that begins after all that has happened, and its judging. */
    async walk(pageSize?: number) {
      // Without this millisecond the walk could bear the same time as the last event.
      await rig.clock.forward(1);
      const id = await rig.during(rig.services.marketService.sync(accountId, pageSize));
      return found(rig.database.observation(accountId, id));
    },
    /** Submits a command about the first rifle. */
    async submit(kind: Submit['kind'], priceReceiveCents: number, rest: Partial<Submit> = {}) {
      const commandId = randomUUID();
      const members = [{ accountId, localId: rifleId, priceReceiveCents }];
      await rig.ask({ type: 'command.submit', commandId, kind, members, ...rest });
      const hops = () => new WorkSteps(rig.database).steps(commandId);
      const ends = () => hops().map(({ state, reason }) => [state, reason]);
      // `every` is true for an empty list, so without the length check a command that has no hops
      // yet would count as over.
      const isOver = () =>
        hops().length > 0 && hops().every(({ state }) => /DONE|FAILED|STOPPED/.test(state));
      return {
        commandId,
        hops,
        action: () => rig.database.action(hops()[0]?.action_id ?? ''),
        member: () => rig.database.commandMembers(commandId)[0]?.state,
        stop: () => rig.ask({ type: 'command.stop', commandId }),
        /** State and reason of each hop, once all have ended. */
        ended: (withinMs = 30 * MINUTE) => rig.until(isOver, withinMs).then(ends),
      };
    },
    events: (kind: string) =>
      rig.database
        .events(accountId)
        .filter((event) => event.kind === kind)
        .map((event) => JSON.parse(event.payload_json)),
    /** The Steam sell orders, oldest first. */
    sellOrders: () =>
      rows<{ state: string; confidence: string }>(
        `SELECT state, confidence FROM venue_order WHERE side = 'SELL' ORDER BY opened_at, rowid`,
      ).map(({ state, confidence }) => `${state} ${confidence}`),
    async restart() {
      rig.restart();
      await rig.connect();
    },
  };
}

export type MarketDesk = Awaited<ReturnType<typeof openMarketDesk>>;

/** The same, with the first rifle on the market for 1000 cents since longer than any cooldown. */
export async function openListedDesk() {
  let listingId = '';
  const desk = await openMarketDesk((market) => {
    // `priceCents` is what the seller receives; the buyer's fee comes on top. The callback runs
    // before `openMarketDesk` connects, so `listingId` is set by the time the desk is there.
    listingId = market.list(accountId, { assetId: RIFLE, priceCents: 1000 }).id;
  });
  // The market's price cooldown is five minutes, so six leave it behind.
  await desk.rig.clock.forward(6 * MINUTE);
  await desk.lookAtAll();
  // This is the market's own record, which changes as the market does, while `row` reads what the
  // desk has stored.
  const listing = found(desk.market.account(accountId).listings[0]);
  return {
    ...desk,
    listingId,
    listing,
    row: () => found(desk.book().steamListing(accountId, listingId)),
  };
}
