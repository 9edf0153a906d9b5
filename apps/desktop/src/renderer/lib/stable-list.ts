import { useState } from 'react';

/** The same array for as long as it holds the same texts, so that equal lists read nothing anew. */
export function useStableList(list: readonly string[]): readonly string[] {
  const [stable, setStable] = useState(list);
  if (stable === list) return stable;
  if (stable.length === list.length && stable.every((text, index) => text === list[index])) {
    return stable;
  }
  setStable(list);
  return list;
}
