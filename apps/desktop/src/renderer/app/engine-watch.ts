import { sentenceOf } from '../lib/sentence.ts';
import type { DeskStore } from './desk-state.ts';

/** Tells whether the engine answers, by how the questions go that the window asks it anyway. */
export class EngineWatch {
  readonly #desk: DeskStore;
  /** Polls without an answer, one after another. */
  #missed = 0;
  /** How often it has answered. */
  answers = 0;

  constructor(desk: DeskStore) {
    this.#desk = desk;
  }

  answered(): void {
    this.#missed = 0;
    this.answers += 1;
    if (this.#desk.state.engine.kind !== 'answering') {
      this.#desk.change({ engine: { kind: 'answering' } });
    }
  }

  /** One poll may go astray. */
  missed(error: unknown): void {
    this.#missed += 1;
    if (this.#missed > 1) this.lost(error);
  }

  /** An engine that is gone has no account connected, and waits with no read. */
  lost(error: unknown): void {
    const sentence = sentenceOf(error);
    this.#desk.change({ engine: { kind: 'gone', sentence }, connections: [], refreshHolds: [] });
  }
}
