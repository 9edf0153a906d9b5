import { useEffect, useState } from 'react';
import { onChange } from './engine.ts';
import { useLatest } from './latest.ts';

/**
 * What the shell answers now, and again on every notice of the surface; null before its first
 * answer. A failed read changes nothing. The second of the pair takes what a command answered.
 */
export function useFollowed<Answer>(
  surface: string,
  read: () => Promise<Answer>,
  onFailure: (error: unknown) => void = () => {},
): [Answer | null, (answer: Answer) => void] {
  const [answer, setAnswer] = useState<Answer | null>(null);
  const fail = useLatest(onFailure);
  useEffect(() => {
    const readAgain = () => void read().then(setAnswer, fail);
    readAgain();
    return onChange([surface], readAgain);
  }, [surface, read, fail]);
  return [answer, setAnswer];
}
