import type { ActionRow } from '#engine/db/work/actions.ts';
import { errorText } from '#shared/errors.ts';
import { maskSecrets, withoutSecrets } from '#shared/secrets.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { EngineContext } from '../context.ts';
import { classifySendFailure } from './send-failures.ts';

/** A send that threw may still have reached the venue. */
export function answerOfFailure(error: unknown): MutationAnswer {
  return { kind: 'AMBIGUOUS', cause: classifySendFailure(error), raw: errorText(error) };
}

export function isAmbiguousAnswer(answer: MutationAnswer): boolean {
  return answer.kind === 'AMBIGUOUS';
}

/** Until when the venue does not want to hear the same request again. */
function retryAfterInstant(answer: MutationAnswer, finishedAt: string): string | null {
  if (answer.kind !== 'DEFINITIVELY_REJECTED' || answer.retryAfterMs === undefined) return null;
  return new Date(Date.parse(finishedAt) + answer.retryAfterMs).toISOString();
}

export function storeAnswer(
  { database }: EngineContext,
  actionId: string,
  attemptId: string,
  answer: MutationAnswer,
  finishedAt: string,
): void {
  database.finishAttempt(
    actionId,
    attemptId,
    answer.kind,
    withoutSecrets(answer.raw),
    finishedAt,
    answer.kind === 'DEFINITIVELY_REJECTED' ? maskSecrets(answer.reason) : null,
    retryAfterInstant(answer, finishedAt),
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
