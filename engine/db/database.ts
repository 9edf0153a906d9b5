import {
  account,
  addAccount,
  addCredentialRef,
  ensureAccount,
  findAccountByName,
  knownAccountIds,
  listAccounts,
} from './accounts.ts';
import { RecordConnection } from './connection.ts';
import { marketplaceProtection, setMarketplaceProtection } from './protection.ts';
import { advanceCheckpoint, checkpoint } from './reads/checkpoints.ts';
import { addEvent, addEventOnce, events } from './reads/events.ts';
import {
  insertObservation,
  latestCompleteObservation,
  latestCompleteObservationForScope,
  latestObservation,
  latestObservationForScope,
  observation,
  observationsSince,
  previousCompleteObservation,
} from './reads/observations.ts';
import { revisionMarks, touch } from './reads/revisions.ts';
import { openRecord } from './schema/install.ts';
import { on } from './store.ts';

const systemNow = () => new Date().toISOString();

/**
 * The trading record as services see it. A table of contents: each line names a rule, and the rule
 * lives in the room of its tables.
 */
export class TradingDatabase extends RecordConnection {
  constructor(path: string, now: () => string = systemNow) {
    super(openRecord(path, now), now);
  }

  readonly addAccount = on(this, addAccount);
  readonly account = on(this, account);
  readonly findAccountByName = on(this, findAccountByName);
  readonly listAccounts = on(this, listAccounts);
  readonly ensureAccount = on(this, ensureAccount);
  readonly knownAccountIds = on(this, knownAccountIds);
  readonly addCredentialRef = on(this, addCredentialRef);
  readonly marketplaceProtection = on(this, marketplaceProtection);
  readonly setMarketplaceProtection = on(this, setMarketplaceProtection);
  readonly insertObservation = on(this, insertObservation);
  readonly observation = on(this, observation);
  readonly latestObservation = on(this, latestObservation);
  readonly latestCompleteObservation = on(this, latestCompleteObservation);
  readonly observationsSince = on(this, observationsSince);
  readonly previousCompleteObservation = on(this, previousCompleteObservation);
  readonly latestObservationForScope = on(this, latestObservationForScope);
  readonly latestCompleteObservationForScope = on(this, latestCompleteObservationForScope);
  readonly touch = on(this, touch);
  readonly revisionMarks = on(this, revisionMarks);
  readonly addEvent = on(this, addEvent);
  readonly addEventOnce = on(this, addEventOnce);
  readonly events = on(this, events);
  readonly checkpoint = on(this, checkpoint);
  readonly advanceCheckpoint = on(this, advanceCheckpoint);
}
