/*
 * Answers commands that set who decides about items, preview an account's goals, or settle a goal
 * in conflict. Each factory takes the engine's context and returns its handlers keyed by command
 * type. Both write through the database with the context's own time, and only a resumed goal goes
 * on to open a game session and converge the account.
 */
import { ItemAuthority } from '#engine/db/holdings/authority.ts';
import type { EngineContext } from '../context.ts';
import { ensureGcSession, type GcSessionServices } from '../gc-session.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';

const mostItemsNamed = 1000;

/** Who decides about an item, a person or a strategy. */
export function authorityHandlers({ database, now }: EngineContext) {
  const items = new ItemAuthority(database);
  return {
    'authority.set': ({ accountId, localIds, authority }) => {
      if (localIds.length === 0 || localIds.length > mostItemsNamed) {
        throw new Error(`Name between 1 and ${mostItemsNamed} items`);
      }
      // The whole list is looked up before anything is set, so one unknown id leaves the known
      // ones as they were.
      const unknown = localIds.find((localId) => !database.itemByLocalId(accountId, localId));
      if (unknown !== undefined) throw new Error(`Unknown item ${unknown}`);
      items.set(accountId, localIds, authority, now());
      return items.say(accountId, localIds);
    },
  } satisfies Handlers;
}

/** What the desk would do next for its goals, and a person's word on one that it has put aside. */
export function goalHandlers(
  services: GcSessionServices & Pick<Services, 'listingPlanner' | 'convergenceService'>,
  { database, now }: EngineContext,
) {
  return {
    'goals.preview': ({ accountId }) => services.listingPlanner.preview(accountId),
    'conflicts.resolve': async ({ accountId, desiredId, resolution }) => {
      const goal = database.resolveGoalConflict(accountId, desiredId, resolution, now());
      if (resolution === 'resume') {
        // The goal is resolved by now. If the session or the converging fails, the command rejects
        // although that call has already returned.
        await ensureGcSession(services, accountId);
        await services.convergenceService.converge(accountId);
      }
      return goal;
    },
  } satisfies Handlers;
}
