import type { RecordConnection } from '#engine/db/connection.ts';

/** Each query finds rows that no order of work and no crash may leave behind. */
const FAULTS: Readonly<Record<string, string>> = {
  'an item has two unresolved actions': `
    SELECT account_id, resource_key FROM action
    WHERE resource_key GLOB 'item:*' AND state IN ('READY', 'RUNNING', 'AWAITING_OBSERVATION')
      AND (state = 'READY' OR resolved_by_obs IS NULL)
    GROUP BY account_id, resource_key HAVING COUNT(*) > 1`,
  'money is reserved for an order that has ended': `
    SELECT ref_id FROM reservation
    JOIN venue_order ON venue_order.account_id = reservation.account_id AND venue = 'steam'
      AND venue_order_id = ref_id
    WHERE ref_kind = 'BUY_ORDER' AND venue_order.state GLOB 'ENDED_*'
      AND reservation.state IN ('ACTIVE', 'SUBMITTED_UNOBSERVED')`,
  'a slot is held by an action that has ended': `
    SELECT ref_id FROM reservation JOIN action ON action.id = ref_id
    WHERE ref_kind = 'MAIN_SLOT' AND action.state IN ('DONE', 'FAILED')
      AND reservation.state IN ('ACTIVE', 'SUBMITTED_UNOBSERVED')`,
  'an action is still being sent by an engine that is gone': `
    SELECT id FROM action WHERE state = 'RUNNING'`,
  'a goal lacks the action written with it': `
    SELECT id FROM desired_state AS goal
    WHERE intent = 'LISTED_AT' AND expires_at IS NULL
      AND NOT EXISTS (SELECT 1 FROM action WHERE desired_id = goal.id)`,
  'a hop lacks the action written with it': `
    SELECT action.id FROM action JOIN work_step ON work_step.id = step_id
    WHERE work_step.action_id IS NOT action.id`,
  'a listing was sent and is not in the order book': `
    SELECT action.id FROM action JOIN attempt ON attempt.action_id = action.id
    WHERE kind = 'CREATE_SELL_LISTING'
      AND NOT EXISTS (SELECT 1 FROM venue_order WHERE venue_order.action_id = action.id)`,
  'a hop is open behind one of its item that failed': `
    SELECT later.id FROM work_step AS failed
    JOIN work_step AS later ON later.command_id = failed.command_id
      AND later.local_id = failed.local_id AND later.ordinal > failed.ordinal
    WHERE failed.state = 'FAILED' AND later.state NOT IN ('DONE', 'FAILED', 'STOPPED')`,
  'an action is to be sent for a hop that has ended': `
    SELECT action.id FROM action JOIN work_step ON work_step.action_id = action.id
    WHERE action.state = 'READY' AND work_step.state IN ('DONE', 'FAILED', 'STOPPED')`,
  'a command goes on though all of it has ended': `
    SELECT id FROM command
    WHERE state IN ('ADMITTED', 'RUNNING')
      AND EXISTS (SELECT 1 FROM work_step WHERE command_id = command.id)
      AND NOT EXISTS (
        SELECT 1 FROM work_step
        WHERE command_id = command.id AND work_step.state NOT IN ('DONE', 'FAILED', 'STOPPED')
      )`,
  'a read of the inventory is stored in part': `
    SELECT id FROM observation AS read
    WHERE id IN (SELECT MAX(id) FROM observation WHERE surface = 'gc-inventory' GROUP BY account_id)
      AND total_expected <> (SELECT COUNT(*) FROM item WHERE last_seen_obs = read.id)`,
  'a bought unit is in the ledger and not in its order': `
    SELECT order_id FROM economic_event AS fill WHERE kind = 'BUY_ORDER_FILL'
    GROUP BY account_id, order_id
    HAVING SUM(quantity) <> (
      SELECT filled FROM venue_order
      WHERE venue_order.account_id = fill.account_id AND venue_order_id = fill.order_id
    )`,
};

/** What is wrong with a trading record, in sentences; nothing when it is sound. */
export function faultsOf(record: RecordConnection): string[] {
  const faults = Object.entries(FAULTS).flatMap(([fault, query]) => {
    const rows = record.raw.prepare(query).all();
    return rows.length === 0 ? [] : [`${fault}: ${JSON.stringify(rows[0])}`];
  });
  const strays = record.raw.pragma('foreign_key_check') as unknown[];
  if (strays.length > 0) faults.push(`a row names one that is gone: ${JSON.stringify(strays[0])}`);
  const damage = record.raw.pragma('quick_check', { simple: true });
  if (damage !== 'ok') faults.push(`the file is damaged: ${damage}`);
  return faults;
}
