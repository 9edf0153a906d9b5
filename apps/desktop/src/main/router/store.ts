/*
 * Answers the store commands through the engine and translates on both sides: sheets coming back
 * get their names from the catalogue, and the lines of a purchase get their def indices before
 * they go out.
 */
import type { CommandOf } from '#shared/commands/types.ts';
import { nameStoreSheet, withStoreDefIndices } from '../store/naming.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

/** The CS2 store, whose entries the engine knows only by their keys. */
export function storeAnswers({ engineHost, catalogue }: ShellServices) {
  const namedSheet = async (command: CommandOf<'store.sheet' | 'store.refresh'>) =>
    nameStoreSheet(catalogue, await engineHost.invoke(command));
  return {
    'store.sheet': namedSheet,
    'store.refresh': namedSheet,
    'store.buy': (command) =>
      engineHost.invoke({ ...command, lines: withStoreDefIndices(command.lines) }),
  } satisfies Answers;
}
