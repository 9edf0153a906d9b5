import type { EngineAnswerTo } from '#shared/answers/table.ts';
import type { CommandOf, RuntimeCommandType } from '#shared/commands/types.ts';

/** What answers some types of command. The router must have a line for each. */
export type Handlers = {
  [Type in RuntimeCommandType]?: (
    command: CommandOf<Type>,
  ) => EngineAnswerTo<Type> | Promise<EngineAnswerTo<Type>>;
};

/** What a command asks for, without its type. */
export function argumentsOf<Command extends { type: string }>({
  type: _,
  ...request
}: Command): Omit<Command, 'type'> {
  return request;
}
