import { on, RecordStore } from '#engine/db/store.ts';
import { openConfirmHops, owed } from './owed.ts';
import { sighting } from './sightings.ts';
import {
  awaitConfirmation,
  awaitingConfirmation,
  noteUnheardPost,
  pressNotApplied,
  requestedConfirmation,
  stopAwaitingConfirmation,
} from './waits.ts';

export class OwedConfirmations extends RecordStore {
  readonly owed = on(this.record, owed);
  readonly open = on(this.record, openConfirmHops);
  readonly sighting = on(this.record, sighting);
  readonly pressNotApplied = on(this.record, pressNotApplied);

  readonly requestedConfirmation = on(this.record, requestedConfirmation);
  readonly awaitConfirmation = on(this.record, awaitConfirmation);
  readonly noteUnheardPost = on(this.record, noteUnheardPost);
  readonly stopAwaitingConfirmation = on(this.record, stopAwaitingConfirmation);
  readonly awaitingConfirmation = on(this.record, awaitingConfirmation);
}
