import type { CommandOf, RuntimeCommandType } from '#shared/commands/types.ts';
import type { TradingEngine } from '../engine.ts';
import { accountHandlers } from './accounts.ts';

/** What answers each type of command; a type without a line is refused by name. */
export type Handlers = { [Type in RuntimeCommandType]?: (command: CommandOf<Type>) => unknown };

/** The shell has checked the command against its record before it gets here. */
export type Route = (command: { type: string }) => Promise<unknown>;

export function engineCommandRouter(engine: TradingEngine): Route {
  const handlers = new Map<string, (command: never) => unknown>(
    Object.entries({ ...accountHandlers(engine) } satisfies Handlers),
  );
  return async (command) => {
    const handler = handlers.get(command.type);
    if (!handler) throw new Error(`The Engine Runtime has no handler for "${command.type}"`);
    return handler(command as never);
  };
}
