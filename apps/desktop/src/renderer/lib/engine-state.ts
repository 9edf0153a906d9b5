import { createContext, useContext, useEffect, useEffectEvent } from 'react';

/** Whether the engine answers. Only while it does are an empty list and an old figure what they seem. */
export type EngineState =
  /** It has yet to answer for the first time. */
  { kind: 'starting' } | { kind: 'answering' } | { kind: 'gone'; sentence: string };

/** For views that the frame hands no state. One that stands alone has an engine that answers. */
export const EngineStateContext = createContext<EngineState>({ kind: 'answering' });

/** The page tells of it once, above its views, and none of them repeats that it could not be read. */
export function useIsEngineGone(): boolean {
  return useContext(EngineStateContext).kind === 'gone';
}

/** Reads again what could not be read, once the engine is back. */
export function useReadAgain(hasFailed: boolean, read: () => void): void {
  const isGone = useIsEngineGone();
  const readAgain = useEffectEvent(() => hasFailed && read());
  useEffect(() => {
    if (!isGone) readAgain();
  }, [isGone]);
}
