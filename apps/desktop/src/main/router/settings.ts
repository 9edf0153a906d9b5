import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

/** Every write answers the settings as they now are. */
export function settingsAnswers(services: ShellServices) {
  const { settings, engineHost } = services;
  return {
    'settings.read': () => settings.current(),
    'settings.write': ({ appearance }) => {
      const written = settings.writeAppearance(appearance);
      services.applyTheme(appearance);
      return written;
    },
    'settings.launch': ({ accountId, launch }) => settings.writeLaunch(accountId, launch),
    'settings.prompts': ({ prompts }) => settings.writePrompts(prompts),
    'settings.currency': ({ currency }) => settings.writeCurrency(currency),
    'settings.time': ({ time }) => settings.writeTime(time),
    'settings.appliedValue': ({ appliedValue }) => settings.writeAppliedValue(appliedValue),

    'vault.giveUp': async () => {
      await services.vault.giveUp();
      return undefined;
    },

    // Written first: the engine is given the stored value at each of its starts.
    'csfloat.protection': async (command) => {
      const before = settings.current().csfloat.protection;
      settings.writeCsfloatProtection(command.enabled);
      try {
        return await engineHost.invoke(command);
      } catch (error) {
        // Who was told that nothing changed must not find it changed after the next start.
        settings.writeCsfloatProtection(before);
        throw error;
      }
    },
  } satisfies Answers;
}
