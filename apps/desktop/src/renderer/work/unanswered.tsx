import { Button } from '../kit/button.tsx';
import { Caption } from '../kit/marks.tsx';
import { Empty, Notice } from '../kit/panels.tsx';
import type { Reading } from './scoped-read.ts';

interface UnansweredProps {
  reading: Reading;
  loading: string;
}

/** Stands where a list will be until the accounts in scope have been answered for. */
export function Unanswered({ reading, loading }: UnansweredProps) {
  switch (reading.kind) {
    case 'answered':
      return null;
    case 'loading':
      return <Empty icon="loader" title={loading} />;
    case 'failed':
      return (
        <Notice
          tone="error"
          role="alert"
          title={reading.sentence}
          action={
            reading.retry && (
              <Button size="sm" icon="refresh" onClick={reading.retry}>
                Try again
              </Button>
            )
          }
        />
      );
  }
}

/** Why what a person has just pressed did not happen. */
export function Alert({ children }: { children: string }) {
  return (
    <div role="alert">
      <Caption tone="warn" icon="alert-triangle">
        {children}
      </Caption>
    </div>
  );
}
