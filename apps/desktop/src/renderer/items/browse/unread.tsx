/*
 * Shows an empty panel for a catalogue that could not be read; its button hands the click to the
 * caller's `onRetry`, and nothing is retried here.
 */
import { Button } from '../../kit/button.tsx';
import { Empty } from '../../kit/panels.tsx';

interface RetryProps {
  onRetry: () => void;
}

export function CatalogueUnread({ onRetry }: RetryProps) {
  return (
    <Empty
      icon="alert-triangle"
      title="The catalogue could not be read"
      action={<TryAgain onRetry={onRetry} />}
    />
  );
}

export function TryAgain({ onRetry }: RetryProps) {
  return (
    <Button size="sm" icon="refresh" onClick={onRetry}>
      Try again
    </Button>
  );
}
