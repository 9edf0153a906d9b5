import type { TradingDatabase } from '#engine/db/database.ts';

/** What must hold in every area, once all is at rest. Each query lists what breaks its rule. */
const RULES: Record<string, string> = {
  'is still open': `
    SELECT kind || ' ' || id || ' (' || state || ')' FROM action
    WHERE state NOT IN ('DONE', 'FAILED')`,
  'is a hop that never ended': `
    SELECT kind || ' ' || id || ' (' || state || ')' FROM work_step
    WHERE state NOT IN ('DONE', 'FAILED', 'STOPPED')`,
  // How a command on CSFloat stands is told by its hops alone.
  'is a command that never ended': `
    SELECT kind || ' ' || id FROM command
    WHERE state IN ('ADMITTED', 'RUNNING') AND kind NOT GLOB 'CSFLOAT_*'`,
  // A new price alone is taken from Steam's answer, which states it. What an owner has done himself
  // was never sent.
  'is done, and no look since it was sent has shown it': `
    SELECT kind || ' ' || action.id FROM action
    LEFT JOIN observation AS look ON look.id = resolved_by_obs
    WHERE state = 'DONE' AND resolution IS NOT 'STATED_APPLIED'
      AND EXISTS (SELECT 1 FROM attempt WHERE action_id = action.id) AND NOT EXISTS (
      -- The computer's clock may have been set back since, so the order of the record tells.
      SELECT 1 FROM attempt
      WHERE action_id = action.id AND look.id > attempt.request_ref ->> '$.observationWatermark'
    )`,
  'broke in the engine': `
    SELECT DISTINCT kind || ' ' || payload_json FROM event
    WHERE kind LIKE '%-error' AND (kind = 'settle-error' OR payload_json LIKE '%constraint failed%'
      OR payload_json LIKE '%is not a function%' OR payload_json LIKE '%Cannot read properties%')`,
};

export function judgeRecord(database: TradingDatabase, accountIds: readonly string[]): string[] {
  const broken = Object.entries(RULES).flatMap(([verdict, query]) =>
    (database.raw.prepare(query).pluck().all() as string[]).map((thing) => `${thing} ${verdict}`),
  );
  const reserving = accountIds.filter((accountId) => database.reservedMainSlots(accountId) > 0);
  return [...broken, ...reserving.map((accountId) => `${accountId} still reserves slots`)];
}
