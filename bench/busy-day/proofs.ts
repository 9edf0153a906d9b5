import type { TradingDatabase } from '#engine/db/database.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import type { AttemptRow } from '#engine/db/work/attempts.ts';
import type { PlayedVenues } from './venues.ts';
import { surfaceOf, withdrawals } from './work.ts';

interface Sent {
  action: ActionRow;
  attempts: AttemptRow[];
}

/** Every action that was ever sent, each with its attempts in their order. */
export function sentActions(database: TradingDatabase): Sent[] {
  const actions = database.raw.prepare('SELECT * FROM action').all() as ActionRow[];
  const attempts = database.raw.prepare('SELECT * FROM attempt WHERE action_id = ? ORDER BY rowid');
  return actions
    .map((action) => ({ action, attempts: attempts.all(action.id) as AttemptRow[] }))
    .filter((sent) => sent.attempts.length > 0);
}

/**
 * Tells which actions were sent again though no whole look at the right place lay between. A look
 * counts when it began after the venue had answered, or after the engine had lost the answer.
 */
export function unprovenResends(database: TradingDatabase, startsMs: readonly number[]): string[] {
  const looks = database.raw.prepare(
    `SELECT COUNT(*) FROM observation
     WHERE account_id = ? AND surface = ? AND COALESCE(scope_id, '') = ? AND complete = 1
       AND started_at > ? AND finished_at <= ?`,
  );
  return sentActions(database).flatMap(({ action, attempts }) =>
    attempts.slice(1).flatMap((again, index) => {
      const before = attempts[index] as AttemptRow;
      if (before.outcome === 'DEFINITIVELY_REJECTED') return [];
      const lostMs = startsMs.find((startMs) => startMs > Date.parse(before.started_at)) ?? 0;
      const after = before.finished_at ?? new Date(lostMs).toISOString();
      const unseen = placesOf(action).filter(
        ([surface, scopeId]) =>
          looks.pluck().get(action.account_id, surface, scopeId, after, again.started_at) === 0,
      );
      return unseen.map(
        ([surface]) => `${action.kind} ${action.id} went out again before ${surface} was looked at`,
      );
    }),
  );
}

function placesOf({ kind, params_json }: ActionRow): [surface: string, scopeId: string][] {
  if ((withdrawals as string[]).includes(kind)) return [[surfaceOf(kind), '']];
  const { casketId } = JSON.parse(params_json ?? '{}');
  return [
    ['gc-inventory', ''],
    ['gc-casket', casketId],
  ];
}

/** Tells which actions nobody decided, and which were decided against the truth. */
export function misjudged(database: TradingDatabase, venues: PlayedVenues): string[] {
  return sentActions(database).flatMap(({ action: { id, kind, state } }) => {
    if (state !== 'DONE' && state !== 'FAILED') return [`${kind} ${id} is still ${state}`];
    if (!(withdrawals as string[]).includes(kind)) return [];
    const made = venues.made.has(id);
    return made === (state === 'DONE') ? [] : [`${kind} ${id} is ${state}, and made: ${made}`];
  });
}
