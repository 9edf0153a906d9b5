import { useState } from 'react';
import { createPortal } from 'react-dom';
import { Button, IconButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { SEEN_AFTER_MS } from '../../kit/meant-presses.ts';
import { NOTIFICATION_KINDS } from './kinds.ts';
import { useNotifications } from './provider.tsx';
import { type NotificationRow, toastOf } from './store.ts';

/**
 * The newest of what has to be told, one at a time. It has a place in the page's header, where it covers
 * nothing, and lies outside the frame, so that a drawer's scrim does not dim it.
 */
export function NotificationStack() {
  const { state, now } = useNotifications();
  const { shown, more } = toastOf(state, now);
  return createPortal(
    <section aria-live="polite" aria-label="Notifications">
      {shown && (
        <div className="toasts">
          {/* A condition that comes back is a new toast. */}
          <Toast key={`${shown.id} ${shown.raisedAt}`} row={shown} more={more} />
        </div>
      )}
    </section>,
    document.body,
  );
}

/** The focus of a toast that goes is for the bell, which keeps what it said. */
function passFocusOn(toast: HTMLElement | null) {
  return () => {
    if (toast?.contains(document.activeElement)) {
      document.querySelector<HTMLElement>('.bell')?.focus();
    }
  };
}

function Toast({ row, more }: { row: NotificationRow; more: number }) {
  const { id, kind, severity, title, body, action } = row;
  const { closeToast, subjectOf, navigate } = useNotifications();
  const subject = subjectOf(row);
  const [shownAtMs] = useState(() => performance.now());
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press on it takes nothing from where one types.
    <div
      ref={passFocusOn}
      className="toast"
      data-kind={kind}
      data-tone={severity}
      role={severity === 'error' ? 'alert' : 'status'}
      onMouseDown={(event) => event.preventDefault()}
      // A press that was meant for what it has just hidden does nothing. One by a key has no count.
      onClickCapture={(event) => {
        const isUnseen = event.timeStamp - shownAtMs < SEEN_AFTER_MS;
        if (isUnseen && event.detail > 0) event.stopPropagation();
      }}
    >
      <Icon name={NOTIFICATION_KINDS[kind].icon} />
      <div title={[title, subject, body].filter(Boolean).join('\n')}>
        <div className="cut">
          <span className="title">{title}</span> {subject}
        </div>
        <div className="detail cut">{body}</div>
      </div>
      {action && (
        <Button
          size="sm"
          variant="ghost"
          iconRight="arrow-right"
          title={action.label}
          onClick={() => {
            closeToast(id);
            navigate(action.route);
          }}
        >
          <span>{action.label}</span>
        </Button>
      )}
      {more > 0 && (
        <span className="more" title="Open the bell to see them all">
          +{more.toLocaleString()} more
        </span>
      )}
      <IconButton size="sm" icon="x" label={`Dismiss: ${title}`} onClick={() => closeToast(id)} />
    </div>
  );
}
