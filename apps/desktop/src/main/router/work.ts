import { enrichWork, type WorkRow } from '#catalogue/naming/rows.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type { Answers } from './answers.ts';
import { changeRows } from './rows.ts';
import type { ShellServices } from './services.ts';

/** Work under way, and what waits for the person. */
export function workAnswers({ engineHost, catalogue, lookUpMisses }: ShellServices): Answers {
  const named = async (command: RuntimeCommand) =>
    changeRows<WorkRow>(await engineHost.invoke(command), (rows) => {
      lookUpMisses();
      return rows.map((row) => enrichWork(catalogue, row));
    });
  return { 'work.open': named, 'waiting.open': named };
}
