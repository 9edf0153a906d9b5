import { useEffect, useState } from 'react';

type TickListener = (now: number) => void;

export interface Clock {
  /** Answers the operation that leaves again. */
  subscribe(listener: TickListener): () => void;
}

/** A ticker whose one timer runs only while someone listens. */
export function createClock(periodMs = 1000): Clock {
  const entries = new Set<{ listener: TickListener }>();
  let timer: ReturnType<typeof setInterval> | undefined;

  function tick(): void {
    const now = Date.now();
    for (const entry of [...entries]) if (entries.has(entry)) entry.listener(now);
  }

  return {
    subscribe(listener) {
      const entry = { listener };
      entries.add(entry);
      timer ??= setInterval(tick, periodMs);
      return () => {
        entries.delete(entry);
        if (entries.size > 0) return;
        clearInterval(timer);
        timer = undefined;
      };
    },
  };
}

/** Every countdown and age in the window advances in the same tick. */
const sharedClock = createClock();

/** The current time, renewed with every tick of the clock while `ticking`. */
export function useNow(ticking = true, clock = sharedClock): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!ticking) return;
    setNow(Date.now());
    return clock.subscribe(setNow);
  }, [ticking, clock]);
  return now;
}

/** The current time, renewed once a second until the deadline has passed. */
export function useNowUntil(deadline: number | null | undefined): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const current = Date.now();
    setNow(current);
    if (typeof deadline !== 'number' || !Number.isFinite(deadline) || current >= deadline) return;
    const leave = sharedClock.subscribe((tick) => {
      setNow(tick);
      if (tick >= deadline) leave();
    });
    return leave;
  }, [deadline]);
  return now;
}
