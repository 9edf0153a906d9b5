import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

/** Which engine the desk drives, and the pages that a remote one serves. */
export function engineAnswers({ engineHost, hostPages }: ShellServices) {
  return {
    'engine.status': () => engineHost.status(),
    'engine.connect': (command) => engineHost.connect(command),
    'engine.disconnect': () => engineHost.disconnect(),
    'engine.pages': () => hostPages.pages(),
    'engine.showPage': async ({ id, bounds }) => void (await hostPages.show(id, bounds)),
    'engine.hidePage': () => void hostPages.hide(),
  } satisfies Answers;
}
