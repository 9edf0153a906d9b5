import type { ItemPageAnswer } from '#shared/answers/market-data.ts';
import type { Conversion } from '#shared/money/amounts.ts';
import { Skeleton, type Tone } from '../../kit/marks.tsx';
import { Tip } from '../../kit/tip.tsx';
import { amountParts, conversionNote, formatConverted } from '../../lib/money/format.ts';
import { type BookChanges, type LevelChange, type Move, midOf } from './book-changes.ts';
import { answerOf, type PageState } from './reads.ts';

export interface BookProps {
  page: PageState;
  changes: BookChanges | null;
}

/** Why there is no book, where that is known; else one is still on its way. */
export function missingBook(answer: ItemPageAnswer | null): 'absent' | 'unknown' | null {
  const kind = answer?.status?.kind;
  return answer?.book || kind === undefined || kind === 'ok' ? null : kind;
}

const FLASH_TONES = { up: 'positive', down: 'negative', new: 'accent' } as const;

/** A wash behind what a read changed. Another read makes another element, which plays anew. */
export function Flash({ change, read }: { change: LevelChange | null | undefined; read: string }) {
  return (
    change && <i key={read} className="flash" data-tone={FLASH_TONES[change]} aria-hidden="true" />
  );
}

/** The top of the book, in the head of an item's page. */
export function Quote({ page, changes }: BookProps) {
  const answer = answerOf(page);
  if (page.state === 'failed' || missingBook(answer)) return null;
  if (!answer?.book) {
    return (
      <div className="quote" aria-hidden="true">
        {['ask', 'bid', 'mid'].map((figure) => (
          <div key={figure} className="quote-figure" data-waiting>
            <Skeleton width={36} height={10} />
            <Skeleton width={96} height={22} />
          </div>
        ))}
      </div>
    );
  }
  const { book, converted } = answer;
  const figure = (id: 'ask' | 'bid' | 'mid') => ({
    currency: book.currency,
    read: book.observedAt,
    converted: converted[id],
    move: changes?.[id],
  });
  return (
    <div className="quote">
      <Figure label="Ask" tone="negative" cents={book.lowestAskCents} {...figure('ask')} />
      <Figure label="Bid" tone="positive" cents={book.highestBidCents} {...figure('bid')} />
      <Figure label="Mid" minor cents={midOf(book)} {...figure('mid')} />
    </div>
  );
}

interface FigureProps {
  label: string;
  tone?: Tone;
  cents: number | null;
  currency: number;
  converted: Conversion | null;
  move: Move | null | undefined;
  read: string;
  minor?: boolean;
}

function Figure({ label, tone, cents, currency, converted, move, read, minor }: FigureProps) {
  const { amount, code } = amountParts(cents, currency);
  return (
    <div className="quote-figure" data-minor={minor}>
      <span className="label" data-tone={tone}>
        {label}
      </span>
      <span className="amount">
        <Flash change={move} read={read} />
        {amount} <span className="code">{code}</span>
        {move && (
          <span key={read} className="arrow" data-tone={FLASH_TONES[move]} aria-hidden="true">
            {move === 'up' ? '▲' : '▼'}
          </span>
        )}
      </span>
      {converted && (
        <span className="hint">
          <Tip content={conversionNote(converted)}>{formatConverted(converted)}</Tip>
        </span>
      )}
    </div>
  );
}
