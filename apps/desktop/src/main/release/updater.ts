import type { UpdatePhase } from '#shared/answers/release.ts';

/** What keeps the application current. */
export interface Updater {
  state(): UpdatePhase;
  check(): Promise<void>;
  install(): void;
}

/** For a build that is not packaged: whoever built it also renews it. */
export const developmentUpdater: Updater = {
  state: () => ({ phase: 'disabled', reason: 'Development builds do not update themselves.' }),
  check: async () => {},
  install: () => {
    throw new Error('No update has been downloaded yet.');
  },
};
