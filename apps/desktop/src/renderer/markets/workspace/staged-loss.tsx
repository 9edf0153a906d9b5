import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { Modal } from '../../kit/overlays.tsx';
import { plural } from '../../lib/words/text.ts';
import { countStaged } from './staged.ts';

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

/**
 * Asks before the window starts anew and all that is staged goes with it; with nothing staged, the
 * answer is yes. The dialog has to be drawn.
 */
export function useStagedLoss(): { isAgreed: () => Promise<boolean>; dialog: ReactNode } {
  const [asked, setAsked] = useState({ open: false, count: 0, answer: (_yes: boolean) => {} });
  async function isAgreed(): Promise<boolean> {
    const count = countStaged();
    return count === 0 || new Promise((answer) => setAsked({ open: true, count, answer }));
  }
  function answer(yes: boolean): void {
    asked.answer(yes);
    setAsked({ ...asked, open: false });
  }
  const dialog = (
    <Modal
      open={asked.open}
      title={`${plural(asked.count, 'staged listing')} would be cleared`}
      icon="tag"
      onClose={() => answer(false)}
      footer={
        <>
          <Button variant="ghost" onClick={() => answer(false)}>
            Keep them
          </Button>
          <Button variant="danger" onClick={() => answer(true)}>
            Go on without them
          </Button>
        </>
      }
    >
      <p>
        The window starts anew, and the listing workspace empties with all prices that were typed in
        it. To keep them, list them first.
      </p>
    </Modal>
  );
  return { isAgreed, dialog };
}
