import type { ReactNode } from 'react';
import { useIsEngineGone } from '../../lib/engine-state.ts';
import { Button } from '../button.tsx';
import { Notice } from '../panels.tsx';

interface ListHeadProps {
  total: number | null;
  noun: string;
  /** A list that does not follow its data says when that has moved on. */
  isOld?: boolean | undefined;
  onRefresh: () => void;
  children?: ReactNode;
}

/** "318 records", and beside it what the view puts there. */
export function ListHead({ total, noun, isOld, onRefresh, children }: ListHeadProps) {
  return (
    <div className="list-head">
      {total === null ? (
        <span className="skeleton list-total" />
      ) : (
        `${total.toLocaleString()} ${total === 1 ? noun.replace(/s$/, '') : noun}`
      )}
      {isOld !== undefined && (
        <span role="status">
          {isOld && (
            <Button size="sm" icon="refresh" onClick={onRefresh}>
              Out of date: refresh
            </Button>
          )}
        </span>
      )}
      {children}
    </div>
  );
}

export function ListError({ error }: { error: string }) {
  const isEngineGone = useIsEngineGone();
  if (error === '' || isEngineGone) return null;
  return (
    <Notice tone="warn" role="alert" title="This view cannot be shown">
      {error}
    </Notice>
  );
}

interface RefreshButtonProps {
  loading: boolean;
  onRefresh: () => void;
}

export function RefreshButton({ loading, onRefresh }: RefreshButtonProps) {
  return (
    <Button size="sm" variant="ghost" icon="refresh" loading={loading} onClick={onRefresh}>
      Refresh
    </Button>
  );
}
