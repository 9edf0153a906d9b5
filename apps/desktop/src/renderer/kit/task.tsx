import { useEffect, useRef, useState } from 'react';
import { NO_DESKTOP } from '../lib/bridge.ts';
import { sentenceOf } from '../lib/sentence.ts';
import { Notice } from './panels.tsx';

/** How what a person asked for has ended. */
export interface Outcome {
  tone: 'success' | 'warn' | 'error';
  text: string;
}

interface RunOptions {
  /** Tells the control that shows progress from the others. */
  mark?: string;
  /** Stands before a failure's sentence. */
  failed?: string;
  /** What was said last stays, unless this task has something to say. */
  keep?: boolean;
}

interface Task {
  busy: boolean;
  mark: string | null;
  outcome: Outcome | null;
  say(outcome: Outcome | null): void;
  /** Does nothing while another runs. Never fails: a failure becomes the outcome. */
  run(work: () => Promise<unknown>, options?: RunOptions): Promise<void>;
}

export function failure(error: unknown, lead = ''): Outcome {
  return {
    tone: 'error',
    text: lead + (sentenceOf(error) || NO_DESKTOP),
  };
}

/** What a panel has asked of the desk, one thing at a time. */
export function useTask(): Task {
  const [mark, setMark] = useState<string | null>(null);
  const [outcome, say] = useState<Outcome | null>(null);
  const starter = useRef<Element | null>(null);
  /** Known before it is drawn, so that nothing runs twice or is turned away too late. */
  const isRunning = useRef(false);

  // A browser drops the focus of a control that is disabled meanwhile; it gets it back.
  useEffect(() => {
    if (mark !== null || document.activeElement !== document.body) return;
    if (starter.current instanceof HTMLElement) starter.current.focus({ preventScroll: true });
  }, [mark]);

  async function run(work: () => Promise<unknown>, options: RunOptions = {}) {
    if (isRunning.current) return;
    isRunning.current = true;
    starter.current = document.activeElement;
    setMark(options.mark ?? '');
    if (!options.keep) say(null);
    try {
      await work();
    } catch (error) {
      say(failure(error, options.failed));
    } finally {
      isRunning.current = false;
      setMark(null);
    }
  }

  return { busy: mark !== null, mark, outcome, say, run };
}

export function OutcomeNotice({ outcome }: { outcome: Outcome | null }) {
  return outcome && <Notice role="status" tone={outcome.tone} title={outcome.text} />;
}
