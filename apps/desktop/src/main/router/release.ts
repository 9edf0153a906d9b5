/*
 * Reports the app's version together with its update and policy state, and acts on updates. The
 * handlers build a fresh status after their action, so the caller sees the state that the action
 * left.
 */
import type { ReleaseStatus } from '#shared/answers/release.ts';
import { MEMBER_ORIGIN } from '#shared/hosts.ts';
import { releasePolicyStatus } from '../release/policy.ts';
import { APP_VERSION } from '../release/version.ts';
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function releaseAnswers(services: ShellServices) {
  const { updater, releasePolicy } = services;

  function status(): ReleaseStatus {
    return {
      version: APP_VERSION,
      packaged: services.packaged,
      hasNotes: services.hasMaker,
      update: updater.state(),
      policy: releasePolicyStatus(
        releasePolicy.current(),
        APP_VERSION,
        releasePolicy.lastFetchedAt(),
      ),
    };
  }

  return {
    'release.status': status,
    'release.check': async () => {
      // Awaited, since the status built next reads the updater's state.
      await updater.check();
      return status();
    },
    'release.install': () => {
      updater.install();
      return status();
    },
    'release.notes': async () => {
      const update = updater.state();
      // Only in these two phases does the update's version name the section of the changelog to
      // open; in the others it is the running version.
      const isComing = update.phase === 'ready' || update.phase === 'downloading';
      const version = encodeURIComponent(isComing ? update.version : APP_VERSION);
      await services.openInBrowser(`${MEMBER_ORIGIN}/changelog#app-${version}`);
      return status();
    },
  } satisfies Answers;
}
