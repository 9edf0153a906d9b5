import type { DesktopCommand } from '#shared/commands/types.ts';
import type { AnswerTo } from './answers.ts';
import { DesktopBridgeUnavailableError } from './bridge.ts';

export async function invoke<Command extends DesktopCommand>(
  command: Command,
): Promise<AnswerTo<Command['type']>> {
  const bridge = window.trading;
  if (!bridge?.invoke) throw new DesktopBridgeUnavailableError();
  return (await bridge.invoke(command)) as AnswerTo<Command['type']>;
}

export const engine = {
  settings: () => invoke({ type: 'settings.read' }),
  listAccounts: () => invoke({ type: 'accounts.list' }),
};

/** The engine may still be starting when the window asks for its accounts. */
export async function listAccountsWhenReady(
  attempts = 40,
  intervalMs = 250,
  stillWanted: () => boolean = () => true,
): Promise<AnswerTo<'accounts.list'>> {
  let failure: unknown = new Error('The Engine Runtime was never asked for the account list');
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    if (!stillWanted()) return [];
    try {
      return await engine.listAccounts();
    } catch (error) {
      failure = error;
      await new Promise((resolve) => setTimeout(resolve, intervalMs));
    }
  }
  throw failure;
}
