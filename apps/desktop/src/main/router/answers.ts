import type { AnswerTo, ShellAnswers } from '#shared/answers/table.ts';
import type {
  CommandOf,
  DesktopCommand,
  DesktopCommandType,
  RuntimeCommandType,
} from '#shared/commands/types.ts';

/** What one family of commands answers. */
export type Answers = {
  readonly [Type in DesktopCommandType]?: (
    command: CommandOf<Type>,
  ) => AnswerTo<Type> | Promise<AnswerTo<Type>>;
};

/** What the engine cannot answer, or answers without the names and prices that a page expects. */
export type DemandedAnswers = Required<
  Pick<Answers, keyof ShellAnswers | Exclude<DesktopCommandType, RuntimeCommandType>>
>;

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
