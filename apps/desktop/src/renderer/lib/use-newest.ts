import { type DependencyList, type EffectCallback, useEffect } from 'react';

/** Does with an answer what is meant to be done, unless something newer has been asked since. */
type WhileNewest = <Answer extends unknown[]>(
  take: (...answer: Answer) => unknown,
) => (...answer: Answer) => void;

/**
 * An effect that asks. Answers may come in any order, also once the view has gone, and the one to the
 * newest question wins: `invoke(…).then(whileNewest(show), whileNewest(fail))`.
 */
export function useNewest(
  question: DependencyList,
  ask: (whileNewest: WhileNewest) => ReturnType<EffectCallback>,
): void {
  useEffect(() => {
    let isNewest = true;
    const stop = ask((take) => (...answer) => {
      if (isNewest) take(...answer);
    });
    return () => {
      isNewest = false;
      stop?.();
    };
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller's are checked as its own
  }, question);
}
