import type { ActionRow } from '#engine/db/work/actions.ts';
import { stillReady } from '#engine/db/work/sendable.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type { EngineContext } from '../context.ts';
import { announceAnswer, answerOfFailure, isAmbiguousAnswer, keepAnswer } from './answers.ts';
import { admit } from './executor.ts';

interface BatchEntry {
  action: ActionRow;
  /** The owner's last check before the send; it throws to keep this action out. */
  validate?: () => void;
  /** What the owner writes about the answer, in the transaction that stores it. */
  record?: (answer: MutationAnswer) => void;
}

/**
 * Sends several actions of one account and kind in a single request. Answers for each action what
 * the venue said, or the error that kept it out of the request.
 */
export async function executeMutationBatch(
  context: EngineContext,
  entries: readonly BatchEntry[],
  sendBatch: (actions: ActionRow[]) => Promise<Map<string, MutationAnswer>>,
): Promise<Map<string, MutationAnswer | Error>> {
  const results = new Map<string, MutationAnswer | Error>();
  const first = entries[0]?.action;
  if (first === undefined) return results;
  const alike = ({ action }: BatchEntry) =>
    action.account_id === first.account_id && action.kind === first.kind;
  if (!entries.every(alike)) throw new Error('A batch is one account and one action kind');
  await admit(context, first);

  // Nothing may wait until every attempt is recorded.
  const { database } = context;
  const admitted: ActionRow[] = [];
  const records = new Map(entries.map(({ action, record }) => [action.id, record]));
  for (const { action, validate } of entries) {
    try {
      const present = stillReady(database, action.id);
      if (present === undefined) throw new Error('Action is no longer current and READY');
      validate?.();
      admitted.push(present);
    } catch (error) {
      results.set(action.id, error instanceof Error ? error : new Error(String(error)));
    }
  }
  if (admitted.length === 0) return results;
  const attempts = database.transaction(() =>
    admitted.map((action) => database.startAttempt(action.id, context.now())),
  );

  const answerOf = await batchAnswers(sendBatch, admitted);
  const answers = admitted.map((action) => answerOf(action.id));
  const { breaker } = context.governors.forMutation(first.account_id, first.kind);
  if (answers.some(isAmbiguousAnswer)) breaker.failure();
  else breaker.success();
  for (const [index, action] of admitted.entries()) {
    const attemptId = attempts[index];
    const answer = answers[index];
    if (attemptId === undefined || answer === undefined) continue;
    await keepAnswer(context, action, attemptId, answer, records.get(action.id));
    announceAnswer(context, action, answer);
    results.set(action.id, answer);
  }
  return results;
}

async function batchAnswers(
  sendBatch: (actions: ActionRow[]) => Promise<Map<string, MutationAnswer>>,
  actions: ActionRow[],
): Promise<(actionId: string) => MutationAnswer> {
  try {
    const said = await sendBatch(actions);
    return (actionId) =>
      said.get(actionId) ?? {
        kind: 'AMBIGUOUS',
        cause: 'unclassified',
        raw: 'the batch answer named no outcome for this action',
      };
  } catch (error) {
    return () => answerOfFailure(error);
  }
}
