import { accountOfSteamId } from '#engine/db/accounts.ts';
import type { RecordConnection } from '#engine/db/connection.ts';
import { itemOfAsset, linkHandedOver, linkTradeLine } from '#engine/db/holdings/lineage.ts';
import { economicEvent, postEconomicEvent } from '#engine/db/ledger/postings.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { openStepStatesSql } from '#engine/db/schema/alphabets.ts';
import { sql } from '#engine/db/sql.ts';
import { type ExecutedTradeRow, executedTrade, protectedUntil } from './executed.ts';
import { type TradeLineRow, tradeLines } from './lines.ts';

/**
 * Posts what a stored trade gave and took, or that this was undone. Each line is posted once,
 * however often this is asked.
 */
export function postTradeEffects(
  record: RecordConnection,
  accountId: string,
  tradeId: string,
): void {
  const lines = tradeLines(record, accountId, { tradeId });
  completeCommitted(record, accountId, tradeId, lines);
  const trade = executedTrade(record, accountId, tradeId);
  if (trade?.status !== 'COMPLETE' && trade?.status !== 'ROLLED_BACK') return;
  record.transaction(() => {
    if (trade.status === 'ROLLED_BACK') {
      for (const line of lines) postRollback(record, trade, line);
      return;
    }
    const peer = accountOfSteamId(record, trade.counterparty_steam_id64);
    const unproven = assetsOnTheirWay(record, trade);
    const isMoot = undoesUnposted(record, trade);
    for (const line of lines) {
      const { asset_id: assetId, new_asset_id: newId, observation_id: observationId } = line;
      if (newId !== null) linkTradeLine(record, assetId, newId, observationId, record.now());
      else if (peer) followUntold(record, line, peer.id);
      if (isMoot || unproven.has(line.asset_id)) continue;
      postTradeEffect(record, trade, line);
    }
  });
}

const NAME_UNIT = sql`UPDATE trade_line SET local_id = ? WHERE account_id = ? AND line_key = ?`;

/** What own accounts gave each other is found also where Steam names no new id for it. */
function followUntold(record: RecordConnection, line: TradeLineRow, peerId: string): void {
  const { account_id: ownId, side, asset_id: assetId, line_key: lineKey } = line;
  const [giverId, receiverId] = side === 'GIVE' ? [ownId, peerId] : [peerId, ownId];
  const arrived = linkHandedOver(record, giverId, receiverId, assetId, line.observation_id);
  if (arrived?.account_id === ownId) {
    record.statement(NAME_UNIT).run(arrived.local_id, ownId, lineKey);
  }
}

const COMMITTED = 2;

const COMPLETE = sql`
  UPDATE executed_trade SET status = 'COMPLETE' WHERE account_id = ? AND trade_id = ?
`;

/**
 * Steam shows some trades as committed for good, although their items have changed hands. Such a
 * one is complete when nobody could take it back any more.
 */
function completeCommitted(
  record: RecordConnection,
  accountId: string,
  tradeId: string,
  lines: readonly TradeLineRow[],
): void {
  const trade = executedTrade(record, accountId, tradeId);
  if (trade?.status_code !== COMMITTED || lines.length === 0) return;
  const looked = latestCompleteObservation(record, accountId, 'gc-inventory');
  if (looked === undefined || looked.started_at < protectedUntil(trade)) return;
  const holds = (assetId: string) => {
    const item = itemOfAsset(record, accountId, assetId);
    return item !== undefined && item.location !== 'MISSING';
  };
  // What came without its new id can't be looked for.
  const hasMoved = ({ side, asset_id, new_asset_id }: TradeLineRow) =>
    side === 'GIVE' ? !holds(asset_id) : new_asset_id === null || holds(new_asset_id);
  if (lines.every(hasMoved)) record.statement(COMPLETE).run(accountId, tradeId);
}

const ON_THEIR_WAY = sql`
  SELECT json_extract(member.input_json, '$.assetId')
  FROM account AS other
  JOIN work_step AS send INDEXED BY work_step_account_state
    ON send.account_id IN (@accountId, other.id) AND send.state IN ${openStepStatesSql}
  JOIN transfer_detail AS detail ON detail.step_id = send.id
  JOIN command_member AS member
    ON member.command_id = send.command_id AND member.account_id = send.account_id
  WHERE other.steam_id64 = @otherSteamId64
    AND detail.destination_account_id IN (@accountId, other.id)
`;

/**
 * What open transfers between the two sides of a trade carry. They post it themselves once both
 * inventories prove it. A trade with anybody else is none of theirs, whatever it gave.
 */
function assetsOnTheirWay(record: RecordConnection, trade: ExecutedTradeRow): Set<string> {
  const sides = { accountId: trade.account_id, otherSteamId64: trade.counterparty_steam_id64 };
  return new Set(record.statement<[object], string>(ON_THEIR_WAY).pluck().all(sides));
}

const POSTED = sql`
  SELECT 1 FROM economic_event
  WHERE account_id = @accountId AND source_key BETWEEN @key || ':' AND @key || ';'
  LIMIT 1
`;

/** Steam undoes a trade by another. What the ledger never saw go need not come back in it. */
function undoesUnposted(
  record: RecordConnection,
  { account_id: accountId, reverses_trade_id: undone }: ExecutedTradeRow,
): boolean {
  if (undone === null) return false;
  // By the trade and not by its items, as either trade may name them by another id.
  return record.statement(POSTED).get({ accountId, key: `trade:${undone}` }) === undefined;
}

function postingOf(line: TradeLineRow) {
  return {
    accountId: line.account_id,
    quantity: line.quantity,
    tradeId: line.trade_id,
    observationId: line.observation_id,
  };
}

/** Steam names the end of a trade's reversal period beforehand, and nothing has happened then yet. */
function settledAt(record: RecordConnection, { settled_at }: ExecutedTradeRow): string | null {
  return settled_at !== null && settled_at <= record.now() ? settled_at : null;
}

function postTradeEffect(
  record: RecordConnection,
  trade: ExecutedTradeRow,
  line: TradeLineRow,
): void {
  postEconomicEvent(
    record,
    {
      ...postingOf(line),
      sourceKey: line.line_key,
      kind: line.side === 'RECEIVE' ? 'TRADE_RECEIPT' : 'TRADE_DISPOSAL',
      occurredAt: settledAt(record, trade) ?? trade.updated_at ?? trade.initiated_at,
    },
    record.now(),
  );
}

const CORRECTED = sql`
  SELECT 1 FROM economic_event
  WHERE account_id = @accountId AND source_key BETWEEN @key || ':rollback:' AND @key || ':rollback;'
`;

function postRollback(record: RecordConnection, trade: ExecutedTradeRow, line: TradeLineRow): void {
  if (economicEvent(record, line.account_id, line.line_key) === undefined) return;
  // A rollback may go from one of Steam's codes to another, but it undoes the trade only once.
  if (record.statement(CORRECTED).get({ accountId: line.account_id, key: line.line_key })) return;
  postEconomicEvent(
    record,
    {
      ...postingOf(line),
      sourceKey: `${line.line_key}:rollback:${trade.status_code}`,
      kind: 'CORRECTION',
      correctsSourceKey: line.line_key,
      occurredAt: trade.updated_at ?? settledAt(record, trade) ?? trade.initiated_at,
    },
    record.now(),
  );
}
