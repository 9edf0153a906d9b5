import type { Named } from '#shared/answers/catalogue.ts';
import type { OpenWorkRow } from '#shared/answers/work.ts';

type EngineRow = Omit<Named<OpenWorkRow>, 'memberState'>;

type AlwaysKnown =
  | 'accountId'
  | 'commandId'
  | 'commandKind'
  | 'commandState'
  | 'submittedAt'
  | 'memberId'
  | 'quantity'
  | 'localId'
  | 'priceReceiveCents'
  | 'updatedAt'
  | 'reason'
  | 'name'
  | 'imageUrl';

/** One item of one command: of the engine's open work, or of a send that is still in the outbox. */
export interface WorkRow
  extends Pick<EngineRow, AlwaysKnown>,
    Partial<Omit<EngineRow, AlwaysKnown>> {
  memberState: string;
  outbox?: true;
}

/** Tells a row from every other, from one read to the next. */
export function workKey({ commandId, memberId }: Pick<WorkRow, 'commandId' | 'memberId'>): string {
  return `${commandId}:${memberId}`;
}
