import { useContext, useEffect, useState } from 'react';
import { EngineStateContext } from '../lib/engine-state.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { createStore, useStore } from '../lib/store.ts';
import { Turns } from '../lib/turns.ts';

/** Whether the accounts in scope have been answered for; until then "nothing" would be a guess. */
export type Reading =
  { kind: 'loading' | 'answered' } | { kind: 'failed'; sentence: string; retry?: () => void };

const LOADING: Reading = { kind: 'loading' };
const ANSWERED: Reading = { kind: 'answered' };

interface ReadState<Answer> {
  accountIds: readonly string[];
  reading: Reading;
  /** The last answer; while a new scope is loading, the one for the scope before it. */
  answer: Answer | null;
}

type Ask<Answer> = (accountIds: string[], last: Answer | null) => Promise<Answer>;

/** One question about the accounts in scope, asked again and again. */
export class ScopedRead<Answer> {
  readonly store = createStore<ReadState<Answer>>({
    accountIds: [],
    reading: LOADING,
    answer: null,
  });
  readonly #ask: Ask<Answer>;
  readonly #turns = new Turns();
  #firstRead: Promise<void> = Promise.resolve();

  constructor(ask: Ask<Answer>) {
    this.#ask = ask;
  }

  show(accountIds: readonly string[]): void {
    this.store.publish({ ...this.store.read(), accountIds, reading: LOADING });
    this.#firstRead = this.read();
  }

  /** Completes once this read or a later one is shown, or has failed. It never fails itself. */
  readonly read = async (): Promise<void> => {
    const { accountIds, answer: last } = this.store.read();
    const turn = this.#turns.next();
    const isInScope = () => this.store.read().accountIds === accountIds;
    try {
      const answer = accountIds.length === 0 ? null : await this.#ask([...accountIds], last);
      if (isInScope() && this.#turns.take(turn)) {
        const known = this.store.read();
        // Notices are many, and most change nothing here.
        const isNews = known.reading !== ANSWERED || known.answer !== answer;
        if (isNews) this.store.publish({ accountIds, reading: ANSWERED, answer });
      }
    } catch (error) {
      const known = this.store.read();
      if (isInScope() && known.reading.kind !== 'answered') {
        const reading: Reading = { kind: 'failed', sentence: sentenceOf(error), retry: this.read };
        this.store.publish({ ...known, reading });
      }
    }
    // The read that a change of scope began stands in for one that the change made useless.
    if (!isInScope()) await this.#firstRead;
  };
}

/**
 * Reads when first shown, for each new scope, and when an engine that was silent answers again.
 * `accountIds` is the same list until it changes.
 */
export function useScopedRead<Answer>(
  accountIds: readonly string[],
  ask: Ask<Answer>,
): { answer: Answer | null; reading: Reading; read: () => Promise<void> } {
  const [reader] = useState(() => new ScopedRead(ask));
  const engine = useContext(EngineStateContext);
  const isGone = engine.kind === 'gone';
  useEffect(() => {
    if (!isGone) reader.show(accountIds);
  }, [reader, accountIds, isGone]);
  const state = useStore(reader.store);
  const { read } = reader;
  switch (engine.kind) {
    case 'starting':
      return { answer: null, reading: LOADING, read };
    case 'gone':
      // What was under way when the engine went is not under way now.
      return { answer: null, reading: { kind: 'failed', sentence: engine.sentence }, read };
    case 'answering': {
      const reading = state.accountIds === accountIds ? state.reading : LOADING;
      return { answer: state.answer, reading, read };
    }
  }
}
