import { enrichWork, type WorkRow } from '#catalogue/naming/rows.ts';
import type { Answers } from './answers.ts';
import { changeRows } from './rows.ts';
import type { ShellServices } from './services.ts';

/** Work under way, and what waits for the person. */
export function workAnswers({ engineHost, catalogue, lookUpMisses }: ShellServices) {
  const named = <Row extends WorkRow>(rows: Row[]) => {
    lookUpMisses();
    return rows.map((row) => enrichWork(catalogue, row));
  };
  return {
    'work.open': async (command) => changeRows(await engineHost.invoke(command), named),
    'waiting.open': async (command) => changeRows(await engineHost.invoke(command), named),
  } satisfies Answers;
}
