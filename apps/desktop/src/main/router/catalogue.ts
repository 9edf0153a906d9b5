import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function catalogueAnswers({ catalogue }: ShellServices): Answers {
  return {
    'catalogue.status': () => catalogue.status(),
  };
}
