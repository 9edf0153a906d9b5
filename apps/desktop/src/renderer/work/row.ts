import type { Named } from '#shared/answers/catalogue.ts';
import { OPEN_WORK_LIMIT, type OpenWorkRow } from '#shared/answers/work.ts';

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

/** The command that a full answer of the engine breaks off at, so that more is in it than its rows. */
export function brokenOffCommand(rows: readonly WorkRow[]): string | null {
  const answered = rows.filter(({ outbox }) => !outbox);
  return answered.length < OPEN_WORK_LIMIT ? null : (answered.at(-1)?.commandId ?? null);
}

/** Tells a row from every other, from one read to the next. */
export function workKey({ commandId, memberId }: Pick<WorkRow, 'commandId' | 'memberId'>): string {
  return `${commandId}:${memberId}`;
}
