import { useState } from 'react';
import { useLatest } from '../../lib/latest.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { useNewest } from '../../lib/use-newest.ts';

type Check<Answer> =
  | { kind: 'unasked' | 'asking' }
  | { kind: 'answered'; answer: Answer }
  | { kind: 'failed'; reason: string };

/**
 * The answer to this very question, never one to an earlier question: a button that hangs on it
 * must not be freed by what was true of another pick. Null asks nothing.
 */
export function useCheck<Question, Answer>(
  question: Question | null,
  ask: (question: Question) => Promise<Answer>,
): Check<Answer> {
  const key = JSON.stringify(question);
  const [known, setKnown] = useState<{ key: string; check: Check<Answer> } | null>(null);
  const askNow = useLatest(() => (question === null ? null : ask(question)));
  useNewest([key, askNow], (whileNewest) => {
    askNow()?.then(
      whileNewest((answer) => setKnown({ key, check: { kind: 'answered', answer } })),
      whileNewest((error) =>
        setKnown({ key, check: { kind: 'failed', reason: sentenceOf(error) } }),
      ),
    );
    return () => setKnown(null);
  });
  if (question === null) return { kind: 'unasked' };
  return known?.key === key ? known.check : { kind: 'asking' };
}
