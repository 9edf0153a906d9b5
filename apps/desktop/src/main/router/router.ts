/*
 * Builds the one function that answers a page's commands. The handler tables of the neighbouring
 * modules are laid out as an ordered list of steps; a step either yields a function that answers
 * the command or passes, and the first to yield one wins. The two refusing steps stand between the
 * tables, so a command's place in the list decides which refusals it can meet. What no table
 * claims goes to the engine if it is a runtime command, and otherwise ends in an error.
 */
import type { DesktopCommand } from '#shared/commands/types.ts';
import { isRuntimeCommand } from '#shared/commands/vocabulary.ts';
import { policyRefusal } from '../release/policy.ts';
import { APP_VERSION } from '../release/version.ts';
import { accountAnswers } from './accounts.ts';
import { answering, type DemandedAnswers, refusing, type Step } from './answers.ts';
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

/** Whether a person presses what reads or stores a secret of theirs. */
function needsKeyring(command: DesktopCommand): boolean {
  switch (command.type) {
    case 'session.connect':
      // With asked missing or false the connect still runs, but without leave to open the keyring.
      return command.asked === true;
    case 'auth.beginQr':
    case 'auth.credentials':
    case 'auth.guard':
    case 'auth.refresh':
    case 'marketplace.connect':
    case 'engine.connect':
    case 'kestrova.signIn':
      return true;
    default:
      return false;
  }
}

/** The one road of a page's commands. What arrives here has been checked against its record. */
export function createRouter(services: ShellServices): RouteCommand {
  const { engineHost, releasePolicy } = services;
  const release = releaseAnswers(services);
  const engine = engineAnswers(services);
  // On a shared key a later spread would win. The satisfies clause demands a handler here for
  // whatever release and engine leave unanswered.
  const desk = {
    ...settingsAnswers(services),
    ...notificationAnswers(services),
    ...memberAnswers(services),
    ...marketAnswers(services),
    ...portfolioAnswers(services),
    ...accountAnswers(services),
    ...catalogueAnswers(services),
    // These ask the engine in its own terms, and give what it answers names and pictures.
    ...inventoryAnswers(services),
    ...listingAnswers(services),
    ...workAnswers(services),
    ...tradeAnswers(services),
    ...storeAnswers(services),
  } satisfies Omit<DemandedAnswers, keyof typeof release | keyof typeof engine>;

  const steps: Step[] = [
    // Before the policy is asked, so that a retired version can still update itself.
    answering(release),
    refusing((type) => {
      const refusal = policyRefusal(releasePolicy.current(), APP_VERSION, type);
      return refusal.refused ? refusal.message : null;
    }),
    answering(engine),
    refusing((type) => (engineHost.status().kind === 'remote' ? REMOTE_REFUSALS[type] : null)),
    answering(desk),
    (command) => (isRuntimeCommand(command) ? () => engineHost.invoke(command) : undefined),
  ];

  return async (command) => {
    // Both leaves are given before the first step, since a handler may need them at once. They
    // stand even when a step then refuses the command.
    if (needsKeyring(command)) services.mayAskForKeyring();
    if (command.type.startsWith('auth.')) services.market.host.letSignIn();
    for (const step of steps) {
      // A step only picks the handler; the handler itself runs once, in the return below.
      const answer = step(command);
      if (answer) return answer();
    }
    throw new Error(`The desk has no handler for "${command.type}"`);
  };
}
