/*
 * Turns a sent command into its answer. What the record alone can answer goes to `readElsewhere`
 * when one was given; everything else goes to a handler looked up by the command's type. The
 * handler groups are merged into one table when the router is built and share one `PersonReads`,
 * so the route itself does little more than parse, look up and call. Commands with an id are also
 * tracked while they run, which lets a `command.read` for the same id wait for them.
 */
import type { SentCommand } from '#shared/engine-process.ts';
import type { TradingEngine } from '../engine.ts';
import { PersonReads } from '../person-reads.ts';
import { accountHandlers } from './accounts.ts';
import { commandHandlers } from './commands.ts';
import { csfloatOrderHandlers, deliveryHandlers, marketplaceHandlers } from './csfloat.ts';
import { authorityHandlers, goalHandlers } from './decisions.ts';
import { handlersFromRecord, type JsonAnswer, type RecordRead } from './from-record.ts';
import type { Handlers } from './handlers.ts';
import { heldAccounts } from './held-work.ts';
import { buyOrderHandlers, listingHandlers } from './market.ts';
import { refreshHandlers } from './refresh.ts';
import { selectionHandlers } from './selections.ts';
import { sessionHandlers } from './sessions.ts';
import { gameReadHandlers, storageUnitHandlers } from './storage.ts';
import { storeHandlers } from './store.ts';
import { transferHandlers } from './transfers.ts';

/** The shell has checked the command against its record before it gets here. */
type Route = (command: SentCommand, known?: string) => Promise<unknown>;

/** With `readElsewhere`, what the record alone answers is asked there and not on this thread. */
export function engineCommandRouter(
  { context, services, settler, views }: TradingEngine,
  readElsewhere?: (read: RecordRead) => Promise<JsonAnswer>,
): Route {
  const person = new PersonReads(context, services.reads, settler);
  const { gc } = context.ports;
  // Commands that name no accounts leave the list undefined, and the default turns that into an
  // empty one.
  const heldAmong = (accountIds: readonly string[] = []) =>
    heldAccounts(accountIds, (accountId) => gc.connectionStatus(accountId), services.sessions);
  const fromRecord = handlersFromRecord(context.database, views, heldAmong);
  // `Required` makes a command without a handler a type error here. Where two groups share a key,
  // the later spread wins.
  const all: Required<Handlers> = {
    ...accountHandlers(context),
    ...authorityHandlers(context),
    ...fromRecord,
    ...sessionHandlers(services),
    ...selectionHandlers(services),
    ...goalHandlers(services, context),
    ...refreshHandlers(services, person, context),
    ...gameReadHandlers(services, person),
    ...storageUnitHandlers(services, person, context),
    ...commandHandlers(services, person, context),
    ...transferHandlers(services, context),
    ...listingHandlers(services, context),
    ...buyOrderHandlers(services, person, context, views),
    ...storeHandlers(services, person, views),
    ...marketplaceHandlers(services, person, context),
    ...csfloatOrderHandlers(services, person, views, context),
    ...deliveryHandlers(services, context),
  };
  // Each handler takes its own command type, so the shared parameter type is `never`, and the call
  // below has to cast.
  const handlers = new Map<string, (command: never) => unknown>(Object.entries(all));
  /** By command, the end of a request that waits for reads first. The record has nothing of it yet. */
  const judging = new Map<string, Promise<unknown>>();

  return async (command, known) => {
    if (readElsewhere && Object.hasOwn(fromRecord, command.type)) {
      // Which accounts are held depends on live connections and sessions, so it is worked out here
      // and sent along with the read.
      const held = heldAmong(command.accountIds);
      return readElsewhere({ command, now: context.now(), held, known });
    }
    const handler = handlers.get(command.type);
    if (!handler) throw new Error(`The Engine Runtime has no handler for "${command.type}"`);
    const asked = JSON.parse(command.json);
    const { commandId } = asked;
    // The tracked promise settles even when the command fails, so a read never inherits that
    // failure. Without an entry the wait ends at once.
    if (command.type === 'command.read') await judging.get(commandId);
    const answer = Promise.resolve(handler(asked as never));
    if (commandId && command.type !== 'command.read') {
      // It may have been asked twice, and a read waits for both.
      const end = Promise.allSettled([judging.get(commandId), answer]).then(() => {
        // Only the newest request clears the entry. If a command is asked twice, the first end
        // finds the second one in the map and leaves it there.
        if (judging.get(commandId) === end) judging.delete(commandId);
      });
      // Nothing is awaited between calling the handler and this line, so a read that arrives later
      // finds the entry.
      judging.set(commandId, end);
    }
    return answer;
  };
}
