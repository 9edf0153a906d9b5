import type { Services } from '../services.ts';
import { argumentsOf, type Handlers } from './handlers.ts';
import { resolved } from './inventory.ts';

/** What a person selects, held by the engine until a command uses it. */
export function selectionHandlers({ selections }: Pick<Services, 'selections'>) {
  return {
    'selection.capture': (command) => selections.capture(argumentsOf(command)),
    'selection.matching': (command) => selections.captureMatching(resolved(argumentsOf(command))),
    'selection.read': ({ token }) => selections.read(token),
    'selection.exclude': (command) => selections.exclude(argumentsOf(command)),
  } satisfies Handlers;
}
