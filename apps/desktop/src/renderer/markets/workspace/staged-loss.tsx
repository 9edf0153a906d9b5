import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { Modal } from '../../kit/overlays.tsx';
import { withDeadline } from '../../lib/deadline.ts';
import { plural } from '../../lib/words/text.ts';
import type { Outbox } from '../../work/outbox.ts';
import { countStaged } from './staged.ts';

const PATIENCE_MS = 15_000;
const MOST_NAMED = 3;

/** What an account's data takes with it when it is deleted. */
export function StagedOfAccount({ accountId }: { accountId: string }) {
  const count = countStaged(accountId);
  if (count === 0) return null;
  return (
    <Caption tone="warn" icon="tag">
      {plural(count, 'staged listing')} of this account {count === 1 ? 'goes' : 'go'} with it. What
      other accounts have staged stays.
    </Caption>
  );
}

interface Loss {
  title: string;
  text: string;
  keep: string;
}

const stagedLoss = (count: number): Loss => ({
  title: `${plural(count, 'staged listing')} would be cleared`,
  text: 'The window starts anew, and the listing workspace empties with all prices that were typed in it. To keep them, list them first.',
  keep: 'Keep them',
});

const unansweredLoss = (names: readonly string[]): Loss => ({
  title: `The engine has not answered about ${plural(names.length, 'item')}`,
  text: `What was sent last is not confirmed: ${names.slice(0, MOST_NAMED).join(', ')}${names.length > MOST_NAMED ? ' and others' : ''}. The engine may or may not have taken it, and only that engine can tell.`,
  keep: 'Wait for it',
});

interface StagedLoss {
  /** With nothing staged, the answer is yes. */
  isAgreed: () => Promise<boolean>;
  /** Completes once the outbox is empty. An engine that stays silent is waited for only as long as a person wants. */
  isAnswered: (outbox: Outbox) => Promise<boolean>;
  /** Has to be drawn. */
  dialog: ReactNode;
}

/** Asks before the window starts anew and what it holds goes with it. */
export function useStagedLoss(): StagedLoss {
  const [asked, setAsked] = useState({
    open: false,
    loss: stagedLoss(0),
    answer: (_yes: boolean) => {},
  });
  const ask = (loss: Loss) =>
    new Promise<boolean>((answer) => setAsked({ open: true, loss, answer }));
  async function isAgreed(): Promise<boolean> {
    const count = countStaged();
    return count === 0 || ask(stagedLoss(count));
  }
  async function isAnswered(outbox: Outbox): Promise<boolean> {
    try {
      await withDeadline(outbox.drained(), PATIENCE_MS);
      return true;
    } catch {
      return ask(unansweredLoss(outbox.unanswered().map(({ name }) => name)));
    }
  }
  function answer(yes: boolean): void {
    asked.answer(yes);
    setAsked({ ...asked, open: false });
  }
  const dialog = (
    <Modal
      open={asked.open}
      title={asked.loss.title}
      icon="tag"
      onClose={() => answer(false)}
      footer={
        <>
          <Button variant="ghost" onClick={() => answer(false)}>
            {asked.loss.keep}
          </Button>
          <Button variant="danger" onClick={() => answer(true)}>
            Go on without them
          </Button>
        </>
      }
    >
      <p>{asked.loss.text}</p>
    </Modal>
  );
  return { isAgreed, isAnswered, dialog };
}
