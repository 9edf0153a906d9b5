import { Icon } from '../../kit/icon.tsx';
import type { WaitingState } from './use-waiting.ts';
import { isOverdue, waitingPillSentence } from './words.ts';

export function WaitingPill({ waiting, onOpen }: { waiting: WaitingState; onOpen: () => void }) {
  const { rows, total, complete } = waiting;
  if (rows.length === 0) return null;
  const overdue = rows.filter((row) => isOverdue(row)).length;
  const sentence = waitingPillSentence(waiting, overdue);
  return (
    <button
      type="button"
      className="bar-pill waiting-pill"
      data-mode={overdue > 0 ? 'overdue' : 'pending'}
      data-tone={overdue > 0 ? 'negative' : 'accent'}
      title={sentence}
      aria-label={sentence}
      onClick={onOpen}
    >
      <Icon name="smartphone" size={14} />
      {`${total.toLocaleString()}${complete ? '' : '+'}`}
    </button>
  );
}
