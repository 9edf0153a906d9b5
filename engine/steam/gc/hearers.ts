import type { EventEmitter } from 'node:events';

/**
 * Notes who listens to the emitter now. What it answers is called once the new listeners have
 * begun, and then answers how to end them all. The libraries keep no way to do that themselves.
 */
export function noteHearers(emitter: EventEmitter): () => () => void {
  const earlier = new Set(hearersOf(emitter).map(({ hear }) => hear));
  return () => {
    const added = hearersOf(emitter).filter(({ hear }) => !earlier.has(hear));
    return () => {
      for (const { event, hear } of added) emitter.off(event, hear);
    };
  };
}

function hearersOf(emitter: EventEmitter) {
  return emitter
    .eventNames()
    .flatMap((event) =>
      emitter.rawListeners(event).map((hear) => ({ event, hear: hear as () => void })),
    );
}
