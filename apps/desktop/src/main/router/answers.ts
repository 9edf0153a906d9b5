import type { AnswerTo } from '#shared/answers/table.ts';
import type { CommandOf, DesktopCommand, DesktopCommandType } from '#shared/commands/types.ts';

/** What one family of commands answers. */
export type Answers = {
  readonly [Type in DesktopCommandType]?: (
    command: CommandOf<Type>,
  ) => AnswerTo<Type> | Promise<AnswerTo<Type>>;
};

/** Answers a command, or lets it pass to the next step; a refusal is thrown. */
export type Step = (command: DesktopCommand) => (() => unknown) | undefined;

export function answering(answers: Answers): Step {
  return (command) => {
    // Each answer takes the command it is listed under. The compiler loses sight of that here.
    const answer = answers[command.type] as ((command: DesktopCommand) => unknown) | undefined;
    return answer && (() => answer(command));
  };
}

/** Stops a command for which there is a sentence that says why. */
export function refusing(reason: (type: DesktopCommandType) => string | null | undefined): Step {
  return ({ type }) => {
    const sentence = reason(type);
    if (sentence) throw new Error(sentence);
    return undefined;
  };
}
