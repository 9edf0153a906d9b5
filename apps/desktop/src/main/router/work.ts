import { enrichWork, type WorkRow } from '#catalogue/naming/rows.ts';
import { inPieces } from '#market/pieces.ts';
import type { Named } from '#shared/answers/catalogue.ts';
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
  /** A busy desk has more than a thousand rows, which would hold the window in one turn. */
  const named = async <Row extends WorkRow>(rows: Row[]) => {
    // Only what has no item of its own is looked up by its name.
    if (rows.some(({ hashName }) => hashName !== null)) await catalogue.prepare();
    const all: Named<Row>[] = [];
    await inPieces(rows, (some) => {
      for (const row of some) all.push(enrichWork(catalogue, row));
    });
    return all;
  };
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
