import type { WithRows } from '#shared/answers/table.ts';

/** The command with another filter, or with none. */
export function withFilter<Command extends { filter?: unknown }>(
  command: Command,
  filter: Command['filter'],
): Command {
  const changed: Command = { ...command, filter };
  if (!filter) delete changed.filter;
  return changed;
}

type RowsOf<Answer> = Answer extends { rows: (infer Row)[] } ? Row : never;

/**
 * Changes the rows of an answer. A page that went stale or a view too wide to answer has none, and
 * passes as it came.
 */
export async function changeRows<Answer extends object, Changed>(
  answer: Answer,
  change: (rows: RowsOf<Answer>[]) => Changed[] | Promise<Changed[]>,
): Promise<WithRows<Answer, Changed>> {
  const rows = (answer as { rows?: RowsOf<Answer>[] } | undefined)?.rows;
  return (rows ? { ...answer, rows: await change(rows) } : answer) as WithRows<Answer, Changed>;
}
