import { enrichWork, type WorkRow } from '#catalogue/naming/rows.ts';
import type { AnswerTo, EngineAnswerTo } from '#shared/answers/table.ts';
import type { Answers } from './answers.ts';
import { changeRows } from './rows.ts';
import type { ShellServices } from './services.ts';

/** Open work with its names, and what it was made from. */
interface NamedWork {
  work: EngineAnswerTo<'work.open'>;
  version: number;
  named: AnswerTo<'work.open'>;
}

/** Work under way, and what waits for the person. */
export function workAnswers({ engineHost, catalogue, lookUpMisses }: ShellServices) {
  const named = <Row extends WorkRow>(rows: Row[]) => rows.map((row) => enrichWork(catalogue, row));
  let last: NamedWork | undefined;
  return {
    // The engine answers with the same record while nothing has changed. Answered with the same
    // again, the window need not be sent it.
    'work.open': async (command) => {
      const work = await engineHost.invoke(command);
      lookUpMisses();
      const { version } = catalogue;
      if (last?.work !== work || last.version !== version) {
        last = { work, version, named: await changeRows(work, named) };
      }
      return last.named;
    },
    'waiting.open': async (command) => {
      const waiting = await engineHost.invoke(command);
      lookUpMisses();
      return changeRows(waiting, named);
    },
  } satisfies Answers;
}
