import { type RefObject, useEffect, useState } from 'react';

/** Further than the keys lead at once, so that whatever they lead to is there. */
const AHEAD = '1200px';

const waiting = new Map<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** One for all elements: a list may have thousands of them. */
function watch(element: Element, onNear: () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (isIntersecting) waiting.get(target)?.();
      }
    },
    { scrollMargin: AHEAD },
  );
  waiting.set(element, onNear);
  observer.observe(element);
  return () => {
    waiting.delete(element);
    observer?.unobserve(element);
  };
}

/** Whether the element has ever come near to sight. What holds the focus can't be lost by a scroll. */
export function useNear(element: RefObject<Element | null>, fromStart: boolean): boolean {
  const [isNear, setIsNear] = useState(fromStart);
  useEffect(() => {
    if (!isNear && element.current) return watch(element.current, () => setIsNear(true));
  }, [element, isNear]);
  return isNear;
}
