import {
  account,
  addAccount,
  addCredentialRef,
  ensureAccount,
  findAccountByName,
  knownAccountIds,
  listAccounts,
  requireAccount,
} from './accounts.ts';
import { RecordConnection } from './connection.ts';
import {
  casketMoveOut,
  countMainItems,
  itemByAssetId,
  itemByLocalId,
  items,
  mainItems,
  movesOutWith,
} from './holdings/items.ts';
import {
  markSlotSubmitted,
  releaseSlot,
  reservedMainSlots,
  reserveMainSlot,
} from './holdings/slots.ts';
import { storageUnit } from './holdings/storage-units.ts';
import { setMarketplaceProtection } from './protection.ts';
import { advanceCheckpoint, checkpoint } from './reads/checkpoints.ts';
import { addEvent, addEventOnce, events } from './reads/events.ts';
import {
  insertObservation,
  latestCompleteObservation,
  latestObservation,
  observation,
  observationsSince,
  previousCompleteObservation,
} from './reads/observations.ts';
import { touch } from './reads/revisions.ts';
import { openRecord } from './schema/install.ts';
import { on } from './store.ts';
import {
  action,
  actions,
  awaitingActionsAbout,
  awaitingActionsOfKinds,
  inFlight,
  inFlightAction,
  requireAction,
  setActionParams,
  setActionState,
} from './work/actions.ts';
import {
  attemptsOf,
  definiteRefusals,
  finishAttempt,
  latestAttempt,
  startAttempt,
} from './work/attempts.ts';
import {
  command,
  commandMembers,
  insertCommand,
  insertCommandMember,
  setCommandMember,
  setCommandState,
} from './work/commands.ts';
import {
  deleteDraft,
  draft,
  draftCounts,
  draftMembers,
  excludeDraftMembers,
  insertDraft,
  insertDraftMembers,
} from './work/drafts.ts';
import { enqueueAction } from './work/enqueue.ts';
import {
  actionParams,
  createDesiredAction,
  currentGoals,
  desiredState,
  goalOf,
  resolveGoalConflict,
  suspendGoal,
} from './work/goals.ts';
import { supersedeUnsent } from './work/newest-wish.ts';
import { recoverInterruptedActions } from './work/recovery.ts';
import {
  awaitConfirmationOf,
  failActionOnObservation,
  markDiscardSent,
  markObservedApplied,
  resolveAction,
  resolveActionOnAnswer,
  reviveRefusedAction,
  reviveUnheardDiscard,
} from './work/resolution.ts';

const systemNow = () => new Date().toISOString();

/**
 * The trading record as services see it. A table of contents: each line names a rule, and the rule
 * lives in the room of its tables.
 */
export class TradingDatabase extends RecordConnection {
  constructor(path: string, now: () => string = systemNow) {
    super(openRecord(path, now), now);
    try {
      this.recoverInterruptedActions(now());
    } catch (error) {
      this.close();
      throw error;
    }
  }

  readonly addAccount = on(this, addAccount);
  readonly account = on(this, account);
  readonly requireAccount = on(this, requireAccount);
  readonly findAccountByName = on(this, findAccountByName);
  readonly listAccounts = on(this, listAccounts);
  readonly ensureAccount = on(this, ensureAccount);
  readonly knownAccountIds = on(this, knownAccountIds);
  readonly addCredentialRef = on(this, addCredentialRef);
  readonly setMarketplaceProtection = on(this, setMarketplaceProtection);
  readonly insertObservation = on(this, insertObservation);
  readonly observation = on(this, observation);
  readonly latestObservation = on(this, latestObservation);
  readonly latestCompleteObservation = on(this, latestCompleteObservation);
  readonly observationsSince = on(this, observationsSince);
  readonly previousCompleteObservation = on(this, previousCompleteObservation);
  readonly touch = on(this, touch);
  readonly addEvent = on(this, addEvent);
  readonly addEventOnce = on(this, addEventOnce);
  readonly events = on(this, events);
  readonly checkpoint = on(this, checkpoint);
  readonly advanceCheckpoint = on(this, advanceCheckpoint);

  readonly itemByLocalId = on(this, itemByLocalId);
  readonly itemByAssetId = on(this, itemByAssetId);
  readonly items = on(this, items);
  readonly mainItems = on(this, mainItems);
  readonly countMainItems = on(this, countMainItems);
  readonly casketMoveOut = on(this, casketMoveOut);
  readonly movesOutWith = on(this, movesOutWith);
  readonly reserveMainSlot = on(this, reserveMainSlot);
  readonly markSlotSubmitted = on(this, markSlotSubmitted);
  readonly releaseSlot = on(this, releaseSlot);
  readonly reservedMainSlots = on(this, reservedMainSlots);
  readonly storageUnit = on(this, storageUnit);

  readonly createDesiredAction = on(this, createDesiredAction);
  readonly desiredState = on(this, desiredState);
  readonly currentGoals = on(this, currentGoals);
  readonly suspendGoal = on(this, suspendGoal);
  readonly resolveGoalConflict = on(this, resolveGoalConflict);
  readonly goalOf = goalOf;
  readonly actionParams = on(this, actionParams);

  readonly enqueueAction = on(this, enqueueAction);
  readonly supersedeUnsent = on(this, supersedeUnsent);
  readonly inFlight = on(this, inFlight);
  readonly inFlightAction = on(this, inFlightAction);
  readonly action = on(this, action);
  readonly requireAction = on(this, requireAction);
  readonly actions = on(this, actions);
  readonly setActionParams = on(this, setActionParams);
  readonly setActionState = on(this, setActionState);
  readonly awaitingActionsOfKinds = on(this, awaitingActionsOfKinds);
  readonly awaitingActionsAbout = on(this, awaitingActionsAbout);
  readonly recoverInterruptedActions = on(this, recoverInterruptedActions);

  readonly startAttempt = on(this, startAttempt);
  readonly finishAttempt = on(this, finishAttempt);
  readonly latestAttempt = on(this, latestAttempt);
  readonly definiteRefusals = on(this, definiteRefusals);
  readonly resolveAction = on(this, resolveAction);
  readonly resolveActionOnAnswer = on(this, resolveActionOnAnswer);
  readonly awaitConfirmationOf = on(this, awaitConfirmationOf);
  readonly markObservedApplied = on(this, markObservedApplied);
  readonly attemptsOf = on(this, attemptsOf);
  readonly markDiscardSent = on(this, markDiscardSent);
  readonly failActionOnObservation = on(this, failActionOnObservation);
  readonly reviveUnheardDiscard = on(this, reviveUnheardDiscard);
  readonly reviveRefusedAction = on(this, reviveRefusedAction);

  readonly insertCommand = on(this, insertCommand);
  readonly command = on(this, command);
  readonly setCommandState = on(this, setCommandState);
  readonly insertCommandMember = on(this, insertCommandMember);
  readonly commandMembers = on(this, commandMembers);
  readonly setCommandMember = on(this, setCommandMember);
  readonly insertDraft = on(this, insertDraft);
  readonly draft = on(this, draft);
  readonly insertDraftMembers = on(this, insertDraftMembers);
  readonly deleteDraft = on(this, deleteDraft);
  readonly draftMembers = on(this, draftMembers);
  readonly draftCounts = on(this, draftCounts);
  readonly excludeDraftMembers = on(this, excludeDraftMembers);
}
