import { touch } from '#engine/db/reads/revisions.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { buildLargeRecord } from './large-record.ts';
import { LATER_PAGES, measure, printBeside, printHeld, printLater } from './measure.ts';
import { openReads } from './reads.ts';

// How long a trader with ten accounts and two years of trading waits for what is for sale, under
// way and written down, beside the barest SQL that yields the same rows and totals. Every first page
// is read after every account has changed, so that nothing is remembered from the run before.

const { record, accountIds, close } = buildLargeRecord();
const reads = openReads(record);

const everyAccountMoves = () => {
  for (const accountId of accountIds) touch(record, accountId, 'venue_order');
};

const IN_SCOPE = `account_id IN (${accountIds.map((id) => `'${id}'`).join(', ')})`;

/** The first hundred rows of a list with one that tells of more, and how many there are. */
function bare(columns: string, from: string, order: string, joined = ''): () => unknown {
  const first = reads.bare.prepare(`
    SELECT ${columns} FROM (SELECT * FROM ${from} ORDER BY ${order} LIMIT 101) AS o ${joined}
  `);
  const count = reads.bare.prepare(`SELECT COUNT(*) FROM ${from}`);
  return () => [first.all(), count.all()];
}

const seen = (
  row: string,
) => `(SELECT finished_at FROM observation WHERE id = ${row}.first_seen_obs),
  (SELECT finished_at FROM observation WHERE id = ${row}.last_seen_obs)`;

const LISTINGS = `(
  SELECT o.*, t.buyer_price_cents, t.raw_bucket, t.reprice_ready_at, item.paint_wear
  FROM venue_order AS o NOT INDEXED
  CROSS JOIN steam_order AS t ON t.account_id = o.account_id AND t.order_id = o.order_id
  LEFT JOIN item ON item.local_id = o.local_id
  WHERE o.${IN_SCOPE} AND o.side = 'SELL' AND o.first_seen_obs IS NOT NULL AND o.gone_obs IS NULL
)`;
const LISTING = `o.*, item.def_index, item.paint_index, item.quality, item.kit, item.paint_seed,
  ${seen('o')}, (
    SELECT MAX(updated_at) FROM work_step INDEXED BY work_step_target
    WHERE account_id = o.account_id AND kind = 'EDIT_PRICE' AND target_id = o.venue_order_id
      AND state = 'DONE'
  ), (
    SELECT MAX(c.authority) FROM command_member AS m JOIN command AS c ON c.id = m.command_id
    WHERE m.account_id = o.account_id AND m.local_id = o.local_id
  )`;

const OFFERED = `trade_offer AS o LEFT JOIN executed_trade AS t
  ON t.account_id = o.account_id AND t.trade_id = o.trade_id`;
const TRADES = `(
  SELECT o.account_id, o.offer_id, o.trade_id, o.status, t.status AS outcome,
    MAX(o.updated_at, COALESCE(t.initiated_at, ''), COALESCE(t.updated_at, '')) AS at
  FROM ${OFFERED} WHERE o.${IN_SCOPE}
  UNION ALL
  SELECT account_id, NULL, trade_id, NULL, status, MAX(initiated_at, COALESCE(updated_at, ''))
  FROM executed_trade AS t WHERE ${IN_SCOPE} AND NOT EXISTS (
    SELECT 1 FROM trade_offer AS f WHERE f.account_id = t.account_id AND f.trade_id = t.trade_id
  )
)`;
const TRADE = `o.*, (
  SELECT JSON_GROUP_ARRAY(market_hash_name) FROM trade_line AS l
  WHERE l.account_id = o.account_id AND l.trade_id = o.trade_id
), (
  SELECT JSON_GROUP_ARRAY(market_hash_name) FROM trade_line AS l
  WHERE l.account_id = o.account_id AND l.offer_id = o.offer_id
)`;

const lists: [string, RuntimeCommand, () => unknown][] = [
  ...(['name', 'price', 'float', 'seen'] as const).map((sort): (typeof lists)[number] => {
    const keys = {
      name: 'hash_name',
      price: 'buyer_price_cents',
      float: 'paint_wear',
      seen: 'first_seen_obs',
    };
    return [
      `listings by ${sort}`,
      { type: 'listings.page', accountIds, sort },
      bare(
        LISTING,
        LISTINGS,
        `${keys[sort]}, account_id, order_id`,
        'LEFT JOIN item ON item.local_id = o.local_id',
      ),
    ];
  }),
  ['trades', { type: 'trades.list', accountIds }, bare(TRADE, TRADES, 'at DESC')],
  [
    'ledger',
    { type: 'ledger.page', accountIds },
    bare('*', `economic_event WHERE ${IN_SCOPE}`, 'account_id, occurred_at, source_key'),
  ],
  [
    'orders',
    { type: 'orders.page', accountIds },
    bare('*', `venue_order WHERE ${IN_SCOPE}`, 'account_id, opened_at, order_id'),
  ],
];

for (const [name, command, barest] of lists) {
  const page = (cursor: string | null) => reads.page(command, cursor);
  const first = await measure(() => page(null), everyAccountMoves);
  printBeside(await measure(barest, everyAccountMoves), `first page of ${name}`, first);
  // The second page orders what the following ones are cut from.
  let cursor: string | null = null;
  const turnPage = async () => {
    cursor = await page(cursor);
  };
  const fromTheStart = async () => {
    everyAccountMoves();
    cursor = await page(null);
  };
  printHeld('  the second page', await measure(turnPage, fromTheStart));
  // Past the last page, a list begins anew.
  const stayBehind = async () => {
    if (cursor !== null) return;
    await turnPage();
    await turnPage();
  };
  printLater('  a later page', await measure(turnPage, stayBehind, LATER_PAGES));
}

const MEMBERS = `command_member AS m JOIN command AS c ON c.id = m.command_id
  JOIN work_step AS s ON s.command_id = m.command_id AND s.account_id = m.account_id
    AND s.local_id = m.local_id
  JOIN action AS a ON a.id = s.action_id LEFT JOIN item ON item.local_id = m.local_id`;
const work = reads.bare.prepare(`
  SELECT c.*, m.*, s.*, a.kind, a.state, a.resolution, item.def_index, item.paint_index, item.quality,
    item.kit, item.paint_wear, (SELECT COUNT(*) FROM attempt WHERE action_id = a.id),
    (SELECT MAX(retry_after) FROM attempt WHERE action_id = a.id)
  FROM ${MEMBERS}
  WHERE s.state IN ('QUEUED', 'SENT', 'AWAITING_OBSERVATION', 'RETRYING') OR c.id IN (
    SELECT command_id FROM work_step GROUP BY command_id ORDER BY MAX(updated_at) DESC LIMIT 25
  )
  ORDER BY s.updated_at DESC LIMIT 1000
`);
const listed = reads.bare.prepare(`
  SELECT venue, raw_bucket, currency, COUNT(*), SUM(buyer_price_cents), SUM(price_cents)
  FROM ${LISTINGS} GROUP BY 1, 2, 3
`);
const book = reads.bare.prepare(`
  SELECT o.*, ${seen('o')}, (SELECT command_id FROM work_step WHERE action_id = o.action_id)
  FROM venue_order AS o NOT INDEXED
  WHERE o.${IN_SCOPE} AND o.side = 'BUY' AND o.first_seen_obs IS NOT NULL AND o.gone_obs IS NULL
  ORDER BY hash_name
`);
const words = reads.bare.prepare(`
  SELECT status, outcome, COUNT(*), (
    SELECT MIN(side) || MAX(side) FROM trade_line AS l
    WHERE l.account_id = o.account_id AND l.trade_id = o.trade_id
  ) AS flow
  FROM ${TRADES} AS o GROUP BY status, outcome, flow
`);
const units = reads.bare.prepare(`
  SELECT account_id, unit_kind, location, SUM(quantity) FROM item WHERE ${IN_SCOPE} GROUP BY 1, 2, 3
`);

const sums: [string, RuntimeCommand, { all(): unknown }][] = [
  ['open work', { type: 'work.open', accountIds }, work],
  ['summary of the listings', { type: 'listings.summary', accountIds }, listed],
  ['book of buy orders', { type: 'buyOrders.read', accountIds }, book],
  ['summary of the trades', { type: 'trades.summary', accountIds }, words],
  ['holdings of all accounts', { type: 'portfolio.read', accountIds }, units],
];
for (const [name, command, barest] of sums) {
  const ours = await measure(() => reads.ask(command), everyAccountMoves);
  printBeside(await measure(() => barest.all(), everyAccountMoves), name, ours);
}

await reads.close();
close();
