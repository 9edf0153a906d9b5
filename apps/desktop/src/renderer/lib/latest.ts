import { useCallback, useLayoutEffect, useRef } from 'react';

/** A function that is the same in every draw and does what the latest one would. */
export function useLatest<Parameters extends unknown[], Result>(
  work: (...parameters: Parameters) => Result,
): (...parameters: Parameters) => Result {
  const latest = useRef(work);
  useLayoutEffect(() => {
    latest.current = work;
  });
  return useCallback((...parameters) => latest.current(...parameters), []);
}
