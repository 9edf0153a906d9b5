import { parseCommand } from '#shared/commands/parse.ts';
import { isRuntimeCommand } from '#shared/commands/vocabulary.ts';
import { isObject } from '#shared/json.ts';
import type { RouteCommand } from './router/router.ts';

type Answer = (record: unknown) => Promise<unknown>;

const HOST_PAGE_AREAS = ['catalogue.', 'item.'];
const HOST_PAGE_COMMANDS = [
  'portfolio.valuation',
  'portfolio.history',
  'market.status',
  'market.fx',
];

/** A remote engine host's own pages may work with holdings and prices, not with this desk. */
function hostPageMayInvoke(type: string): boolean {
  return (
    isRuntimeCommand({ type }) ||
    HOST_PAGE_AREAS.some((area) => type.startsWith(area)) ||
    HOST_PAGE_COMMANDS.includes(type)
  );
}

export function answerWindow(route: RouteCommand): Answer {
  return async (record) => {
    const command = parseCommand(record);
    if (command.type === 'portfolio.valuation') return withoutPositions(await route(command));
    return route(command);
  };
}

/** No view of the desk reads the single positions, and they run to many megabytes. */
function withoutPositions(answer: unknown): unknown {
  if (!isObject(answer) || !isObject(answer.valuation)) return answer;
  const { positions, ...valuation } = answer.valuation;
  return { ...answer, valuation };
}

export function answerHostPage(route: RouteCommand): Answer {
  return async (record) => {
    const command = parseCommand(record);
    if (!hostPageMayInvoke(command.type)) {
      throw new Error(`A host page may not send ${command.type}.`);
    }
    return route(command);
  };
}
