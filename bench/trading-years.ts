import { randomUUID } from 'node:crypto';
import type { RecordConnection } from '#engine/db/connection.ts';
import { insertObservation } from '#engine/db/reads/observations.ts';
import type { Sql } from '#engine/db/sql.ts';
import { at, type Dice } from './years.ts';

const TWO_YEARS = 1_000_000;

type Row = Record<string, string | number | null>;

/** Writes rows of one table as they are, past every rule of the store. */
function writer(record: RecordConnection, table: string): (row: Row) => void {
  return (row) => {
    const columns = Object.keys(row);
    const values = columns.map((column) => `@${column}`).join(', ');
    const insert = `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values})` as Sql;
    record.statement<[Row]>(insert).run(row);
  };
}

interface Unit {
  local_id: string;
  asset_id: string;
}

/** What two years of trading leave behind in one account: some of everything, little of it open. */
export function addTrading(record: RecordConnection, accountId: string, roll: Dice): void {
  const look = (surface: string) =>
    insertObservation(record, {
      accountId,
      surface,
      startedAt: at(100),
      finishedAt: at(100),
      complete: true,
    });
  const main = record.raw
    .prepare("SELECT local_id, asset_id FROM item WHERE account_id = ? AND location = 'MAIN'")
    .all(accountId) as Unit[];
  const years = { record, accountId, roll, main };
  addOrders(years, look('steam-market'));
  addLedger(years, look('steam-market-history'));
  addWork(years);
  addTrades(years, look('steam-trade-offers'));
}

interface Years {
  record: RecordConnection;
  accountId: string;
  roll: Dice;
  main: Unit[];
}

/** 3,000 listings and 1,000 buy orders, of which 200 and 60 stand, and Steam's word on each unit. */
function addOrders({ record, accountId, roll, main }: Years, observation: number): void {
  const evidence = writer(record, 'asset_evidence');
  for (const { asset_id } of main) {
    evidence({
      account_id: accountId,
      asset_id,
      source: 'community',
      tradable: 1,
      marketable: roll(5) === 0 ? 0 : 1,
      quantity: 1,
      name: 'Something',
      class_id: '1',
      instance_id: '0',
      first_seen_obs: observation,
      last_seen_obs: observation,
    });
  }

  const order = writer(record, 'venue_order');
  const told = writer(record, 'steam_order');
  const place = (id: string, side: 'SELL' | 'BUY', open: boolean, values: Row) => {
    const key = { account_id: accountId, order_id: id };
    const price = 100 + roll(90_000);
    order({
      ...key,
      venue: 'steam',
      side,
      hash_name: `Item ${roll(2000)}`,
      venue_order_id: id,
      price_cents: price,
      currency: 1,
      state: open ? 'OPEN' : 'ENDED_FILLED',
      confidence: 'proven',
      opened_at: at(-roll(TWO_YEARS)),
      first_seen_obs: observation,
      last_seen_obs: observation,
      gone_obs: open ? null : observation,
      ended_at: open ? null : at(-roll(TWO_YEARS)),
      ...values,
    });
    if (side === 'SELL') told({ ...key, buyer_price_cents: price + 15, raw_bucket: 'ACTIVE' });
  };
  for (let index = 0; index < 3000; index += 1) {
    const { local_id = null, asset_id = `sold${index}` } = (index < 200 && main[index]) || {};
    place(`${accountId}-sell-${index}`, 'SELL', index < 200, { local_id, asset_id });
  }
  for (let index = 0; index < 1000; index += 1) {
    place(`${accountId}-buy-${index}`, 'BUY', index < 60, { quantity: 5, filled: 1 });
  }
}

function addLedger({ record, accountId, roll }: Years, observation: number): void {
  const posting = writer(record, 'economic_event');
  const kinds = ['MARKET_SALE', 'BUY_ORDER_FILL', 'TRADE_RECEIPT', 'TRADE_DISPOSAL'] as const;
  for (let index = 0; index < 6000; index += 1) {
    const happened = at(-roll(TWO_YEARS));
    posting({
      account_id: accountId,
      source_key: `event:${index}`,
      kind: kinds[roll(kinds.length)] ?? kinds[0],
      occurred_at: happened,
      quantity: 1,
      amount_cents: roll(90_000),
      fee_cents: 15,
      currency: 1,
      amount_basis: 'EVIDENCED',
      observation_id: observation,
      recorded_at: happened,
    });
  }
}

/** 500 commands to list four units each. Thirty are under way. */
function addWork({ record, accountId, roll, main }: Years): void {
  const command = writer(record, 'command');
  const member = writer(record, 'command_member');
  const hop = writer(record, 'work_step');
  const action = writer(record, 'action');
  const attempt = writer(record, 'attempt');
  for (let index = 0; index < 500; index += 1) {
    const id = randomUUID();
    const open = index < 30;
    const when = at(-roll(TWO_YEARS));
    const times = { created_at: when, updated_at: when };
    const state = open ? 'RUNNING' : 'COMPLETE';
    command({ id, correlation_id: randomUUID(), kind: 'LIST', state, created_at: when });
    for (let place = 0; place < 4; place += 1) {
      const unit = main[(index * 4 + place) % main.length];
      if (unit === undefined) continue;
      const about = { account_id: accountId, local_id: unit.local_id };
      const hopId = `${id}:${place}`;
      const actionId = randomUUID();
      const reached = open ? 'AWAITING_OBSERVATION' : 'DONE';
      member({ command_id: id, ...about, price_receive_cents: 100, state: 'QUEUED' });
      hop({
        id: hopId,
        command_id: id,
        ...about,
        ordinal: 0,
        kind: 'LIST',
        state: reached,
        action_id: actionId,
        ...times,
      });
      action({
        id: actionId,
        account_id: accountId,
        kind: 'CREATE_SELL_LISTING',
        target_id: unit.local_id,
        state: reached,
        resource_key: `item:${unit.local_id}`,
        step_id: hopId,
        ...times,
      });
      attempt({ id: randomUUID(), action_id: actionId, started_at: when, finished_at: when });
    }
  }
}

/** 2,000 trades with strangers, most of them offered, each of one to four items; some by CSFloat. */
function addTrades({ record, accountId, roll }: Years, observation: number): void {
  const sale = writer(record, 'csfloat_trade');
  const offer = writer(record, 'trade_offer');
  const trade = writer(record, 'executed_trade');
  const line = writer(record, 'trade_line');
  const seen = { first_seen_obs: observation, last_seen_obs: observation };
  for (let index = 0; index < 2000; index += 1) {
    const offerId = index % 4 === 3 ? null : `${accountId}-offer-${index}`;
    const tradeId = offerId !== null && index % 5 === 4 ? null : `${accountId}-trade-${index}`;
    const happened = at(-roll(TWO_YEARS));
    const partner = { counterparty_steam_id64: String(76561199000000000n + BigInt(roll(500))) };
    if (offerId !== null) {
      offer({
        account_id: accountId,
        offer_id: offerId,
        trade_id: tradeId,
        ...partner,
        direction: index % 2 === 0 ? 'SENT' : 'RECEIVED',
        state_code: tradeId === null ? 7 : 3,
        status: tradeId === null ? 'DECLINED' : 'ACCEPTED',
        created_at: happened,
        updated_at: happened,
        ...seen,
      });
    }
    if (tradeId !== null) {
      trade({
        account_id: accountId,
        trade_id: tradeId,
        offer_id: offerId,
        ...partner,
        status_code: 3,
        status: 'COMPLETE',
        initiated_at: happened,
        ...seen,
      });
    }
    for (let item = roll(4); item >= 0; item -= 1) {
      line({
        account_id: accountId,
        line_key: `${index}:${item}`,
        trade_id: tradeId,
        offer_id: offerId,
        side: roll(2) === 0 ? 'GIVE' : 'RECEIVE',
        app_id: 730,
        context_id: '2',
        asset_id: `traded:${index}:${item}`,
        class_id: '1',
        instance_id: '0',
        quantity: 1,
        market_hash_name: `Item ${roll(2000)}`,
        observation_id: observation,
      });
    }
    if (index % 10 === 0) {
      sale({
        account_id: accountId,
        trade_id: `sale-${index}`,
        listing_id: `listing-${index}`,
        asset_id: `traded:${index}:0`,
        state_word: 'verified',
        seller_steam_id: partner.counterparty_steam_id64,
        data_json: JSON.stringify({ listing: { priceCents: 500, item: { defIndex: 7 } } }),
        observation_id: observation,
        offer_id: offerId,
      });
    }
  }
}
