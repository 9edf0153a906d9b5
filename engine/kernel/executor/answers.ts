import { later } from '#engine/db/instants.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { pauseAfterNotNow } from '#engine/db/work/attempts.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import { maskSecrets, withoutSecrets } from '#shared/secrets.ts';
import type { AmbiguousAnswer, MutationAnswer } from '#shared/venues/mutation.ts';
import { closingWith } from '#shared/venues/said.ts';
import type { EngineContext } from '../context.ts';
import { CameToNothing, classifySendFailure } from './send-failures.ts';

/** A send that threw may still have reached the venue. */
export function answerOfFailure(error: unknown): AmbiguousAnswer {
  if (error instanceof CameToNothing) {
    const { message: cameToNothing, detail = null, retryAfterMs } = error;
    return { kind: 'AMBIGUOUS', cause: 'transport', retryAfterMs, cameToNothing, raw: detail };
  }
  return { kind: 'AMBIGUOUS', cause: classifySendFailure(error), raw: errorText(error) };
}

/** Whether nobody can tell if the venue heard it. One that says "not now" is there. */
export function isAmbiguousAnswer(answer: MutationAnswer): boolean {
  return answer.kind === 'AMBIGUOUS' && answer.retryAfterMs === undefined;
}

/** Until when the venue does not want to hear the same request again. */
function retryAfterInstant(
  { database }: EngineContext,
  actionId: string,
  answer: MutationAnswer,
  finishedAt: string,
): string | null {
  if (answer.kind === 'SUBMITTED' || answer.retryAfterMs === undefined) return null;
  return answer.retryAfterMs === null
    ? pauseAfterNotNow(database, actionId, finishedAt)
    : later(finishedAt, answer.retryAfterMs);
}

/** Stores an answer with what its owner writes about it, however long the record is unwritable. */
export async function keepAnswer(
  context: EngineContext,
  { id: actionId, account_id: accountId, kind: actionKind }: ActionRow,
  attemptId: string,
  answer: MutationAnswer,
  record?: (answer: MutationAnswer, finishedAt: string) => void,
): Promise<void> {
  const finishedAt = context.now();
  await context.writes.write(() => {
    try {
      context.database.transaction(() => {
        storeAnswer(context, actionId, attemptId, answer, finishedAt);
        record?.(answer, finishedAt);
      });
    } catch (error) {
      if (record === undefined || isUnwritable(error)) throw error;
      // The answer is worth keeping even when its owner could not make use of it.
      storeAnswer(context, actionId, attemptId, answer, finishedAt);
      const payload = { actionId, actionKind, message: errorText(error) };
      context.database.addEvent(accountId, 'answer-record-error', payload, finishedAt);
    }
  });
}

function storeAnswer(
  context: EngineContext,
  actionId: string,
  attemptId: string,
  answer: MutationAnswer,
  finishedAt: string,
): void {
  const said = answer.kind === 'SUBMITTED' ? undefined : answer.said;
  const words = said === undefined ? null : maskSecrets(said);
  context.database.finishAttempt(
    actionId,
    attemptId,
    answer.kind,
    withoutSecrets(answer.raw),
    finishedAt,
    {
      error:
        answer.kind === 'DEFINITIVELY_REJECTED'
          ? closingWith(maskSecrets(answer.reason), words)
          : null,
      retryAfter: retryAfterInstant(context, actionId, answer, finishedAt),
      said: words,
      cameToNothing: answer.kind === 'AMBIGUOUS' ? (answer.cameToNothing ?? null) : null,
    },
  );
}

export function announceAnswer(
  { signals }: EngineContext,
  { account_id, kind, target_id }: ActionRow,
  answer: MutationAnswer,
): void {
  signals.emit({
    kind: 'mutation-settled',
    accountId: account_id,
    actionKind: kind,
    outcome: answer.kind,
    targetId: target_id,
  });
}
