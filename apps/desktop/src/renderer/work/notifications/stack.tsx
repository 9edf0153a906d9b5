import { createPortal } from 'react-dom';
import { Button, IconButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { NOTIFICATION_KINDS } from './kinds.ts';
import { useNotifications } from './provider.tsx';
import { type NotificationRow, toasts } from './store.ts';

/** The toasts. They lie outside the frame, so that a drawer's scrim does not dim them. */
export function NotificationStack() {
  const { state, now } = useNotifications();
  const { visible, overflow } = toasts(state, now);
  return createPortal(
    <section className="toasts" aria-live="polite" aria-label="Notifications">
      {visible.map((row) => (
        // A condition that comes back is a new toast.
        <Toast key={`${row.id} ${row.raisedAt}`} row={row} />
      ))}
      {overflow > 0 && (
        <div className="toast-overflow" role="status">
          +{overflow.toLocaleString()} more · open the bell to see them all
        </div>
      )}
    </section>,
    document.body,
  );
}

/** The focus of a toast that goes is for the next one, or for the bell, which keeps what it said. */
function passFocusOn(toast: HTMLElement | null) {
  return () => {
    if (!toast?.contains(document.activeElement)) return;
    const next = toast.nextElementSibling ?? toast.previousElementSibling;
    // The one that dismisses it: a second press must not follow where a toast leads.
    const heir = next?.querySelector<HTMLElement>(':scope > button');
    (heir ?? document.querySelector<HTMLElement>('.bell'))?.focus();
  };
}

function Toast({ row }: { row: NotificationRow }) {
  const { id, kind, severity, title, body, action } = row;
  const { closeToast, subjectOf, navigate } = useNotifications();
  const subject = subjectOf(row);
  return (
    <div
      ref={passFocusOn}
      className="toast"
      data-kind={kind}
      data-tone={severity}
      role={severity === 'error' ? 'alert' : 'status'}
    >
      <Icon name={NOTIFICATION_KINDS[kind].icon} />
      <div>
        <div className="title">{title}</div>
        {subject && <div>{subject}</div>}
        <div className="detail">{body}</div>
        {action && (
          <Button
            size="sm"
            variant="ghost"
            iconRight="arrow-right"
            onClick={() => {
              closeToast(id);
              navigate(action.route);
            }}
          >
            {action.label}
          </Button>
        )}
      </div>
      <IconButton size="sm" icon="x" label={`Dismiss: ${title}`} onClick={() => closeToast(id)} />
    </div>
  );
}
