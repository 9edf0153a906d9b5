/** The command with another filter, or with none. */
export function withFilter<Command extends { filter?: unknown }>(
  command: Command,
  filter: Command['filter'],
): Command {
  const changed: Command = { ...command, filter };
  if (!filter) delete changed.filter;
  return changed;
}

/**
 * Changes the rows of an answer. A page that went stale or a view too wide to answer has none, and
 * passes as it came.
 */
export async function changeRows<Row>(
  answer: unknown,
  change: (rows: Row[]) => unknown[] | Promise<unknown[]>,
): Promise<unknown> {
  if (typeof answer !== 'object' || answer === null) return answer;
  const { rows } = answer as { rows?: Row[] };
  return Array.isArray(rows) ? { ...answer, rows: await change(rows) } : answer;
}
