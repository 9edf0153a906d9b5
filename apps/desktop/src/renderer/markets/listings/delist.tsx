import { useState } from 'react';
import { Spinner } from '../../kit/icon.tsx';
import { stopTilePress } from '../../kit/items/tile.tsx';
import { invoke } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { Question } from '../question.tsx';
import { type ListingRow, listingKey, listingTitle } from './listing.ts';

type DelistPhase = 'idle' | 'asking' | 'sending';

export interface DelistReport {
  tone: 'success' | 'error';
  title: string;
  detail: string;
}

export interface DelistingHandle {
  phase(row: ListingRow): DelistPhase;
  ask(row: ListingRow): void;
  answer(row: ListingRow, yes: boolean): void;
}

const SUBMITTED =
  'Submitted. It is confirmed by a later observation, and progress is shown in the work panel.';

/** Answers how far it has got. */
async function delistListing({ venue, accountId, listingId }: ListingRow): Promise<string> {
  if (venue === 'CSFLOAT') {
    await invoke({ type: 'csfloat.cancel', commandId: crypto.randomUUID(), accountId, listingId });
    return SUBMITTED;
  }
  // The engine asks Steam at once, and passes a refusal on as its answer.
  const answer = await invoke({ type: 'listing.remove', accountId, listingId });
  if (answer.kind === 'DEFINITIVELY_REJECTED') {
    throw new Error(
      `Steam refused it (${answer.reason}). The work panel shows whether it is tried again.`,
    );
  }
  return (answer.kind === 'AMBIGUOUS' && answer.cameToNothing) || SUBMITTED;
}

/** One listing is asked about at a time; the delists of several may be on their way. */
export function useDelisting(
  report: (message: DelistReport | null) => void,
  refreshWork: () => unknown,
): DelistingHandle {
  const [asked, setAsked] = useState<string | null>(null);
  const [sending, setSending] = useState<readonly string[]>([]);

  async function send(row: ListingRow): Promise<void> {
    const key = listingKey(row);
    setSending((keys) => [...keys, key]);
    report(null);
    try {
      const detail = await delistListing(row);
      refreshWork();
      report({ tone: 'success', title: `Delisting ${listingTitle(row)}`, detail });
    } catch (error) {
      report({ tone: 'error', title: 'The delist was not accepted', detail: sentenceOf(error) });
    } finally {
      setSending((keys) => keys.filter((other) => other !== key));
    }
  }

  return {
    phase(row) {
      const key = listingKey(row);
      if (sending.includes(key)) return 'sending';
      return key === asked ? 'asking' : 'idle';
    },
    ask: (row) => setAsked(listingKey(row)),
    answer(row, yes) {
      setAsked(null);
      if (yes) void send(row);
    },
  };
}

interface DelistPromptProps {
  phase: DelistPhase;
  name: string;
  onAnswer: (yes: boolean) => void;
}

export function DelistPrompt({ phase, name, onAnswer }: DelistPromptProps) {
  const inline = { className: 'delist', onClick: stopTilePress, onDoubleClick: stopTilePress };
  if (phase !== 'asking') {
    return (
      <span {...inline} role="status">
        <Spinner size={12} /> Delisting…
      </span>
    );
  }
  return (
    <Question
      {...inline}
      aria-label={`Delist ${name}?`}
      yes={`Yes, delist ${name}`}
      no={`No, keep ${name} listed`}
      onAnswer={onAnswer}
    >
      Delist?
    </Question>
  );
}
