import type { DesktopCommand } from '#shared/commands/types.ts';
import { isRuntimeCommand } from '#shared/commands/vocabulary.ts';
import { policyRefusal } from '../release/policy.ts';
import { APP_VERSION } from '../release/version.ts';
import { accountAnswers } from './accounts.ts';
import { answering, refusing, type Step } from './answers.ts';
import { catalogueAnswers } from './catalogue.ts';
import { engineAnswers } from './engine.ts';
import { inventoryAnswers } from './inventory.ts';
import { listingAnswers } from './listings.ts';
import { marketAnswers } from './market.ts';
import { memberAnswers } from './member.ts';
import { notificationAnswers } from './notifications.ts';
import { portfolioAnswers } from './portfolio.ts';
import { releaseAnswers } from './release.ts';
import { REMOTE_REFUSALS } from './remote-refusals.ts';
import type { ShellServices } from './services.ts';
import { settingsAnswers } from './settings.ts';
import { storeAnswers } from './store.ts';
import { tradeAnswers } from './trades.ts';
import { workAnswers } from './work.ts';

export type RouteCommand = (command: DesktopCommand) => Promise<unknown>;

/** The one road of a page's commands. What arrives here has been checked against its record. */
export function createRouter(services: ShellServices): RouteCommand {
  const { engineHost, releasePolicy } = services;
  const steps: Step[] = [
    // Before the policy is asked, so that a retired version can still update itself.
    answering(releaseAnswers(services)),
    refusing((type) => {
      const refusal = policyRefusal(releasePolicy.current(), APP_VERSION, type);
      return refusal.refused ? refusal.message : null;
    }),
    answering(engineAnswers(services)),
    refusing((type) => (engineHost.status().kind === 'remote' ? REMOTE_REFUSALS[type] : null)),
    answering(settingsAnswers(services)),
    answering(notificationAnswers(services)),
    answering(memberAnswers(services)),
    answering(marketAnswers(services)),
    answering(portfolioAnswers(services)),
    answering(accountAnswers(services)),
    answering(catalogueAnswers(services)),
    // These ask the engine in its own terms, and give what it answers names and pictures.
    answering(inventoryAnswers(services)),
    answering(listingAnswers(services)),
    answering(workAnswers(services)),
    answering(tradeAnswers(services)),
    answering(storeAnswers(services)),
    (command) => (isRuntimeCommand(command) ? () => engineHost.invoke(command) : undefined),
  ];

  return async (command) => {
    for (const step of steps) {
      const answer = step(command);
      if (answer) return answer();
    }
    throw new Error(`The desk has no handler for "${command.type}"`);
  };
}
