import type { ReactNode, Ref } from 'react';
import { ownerName } from '../accounts/account-card.ts';
import { describeStanding } from '../accounts/connection.ts';
import { selectionQuantity } from '../inventory/selection.ts';
import { Icon } from '../kit/icon.tsx';
import { Caption } from '../kit/marks.tsx';
import { type DeskState, type StatusLine, standingOf } from './desk-state.ts';
import { shownSection } from './host-pages.ts';
import { describeHold, holdOf } from './refresh-holds.ts';

interface HeaderProps {
  state: DeskState;
  /** The two places that the view below fills. */
  badgeRef: Ref<HTMLSpanElement>;
  actionsRef: Ref<HTMLDivElement>;
}

export function Header({ state, badgeRef, actionsRef }: HeaderProps) {
  const { scope, refreshHolds } = state;
  const section = shownSection(state);
  const hold = holdOf(refreshHolds, scope);
  const whose = hold && scope === null ? ` ${ownerName(hold, state.accounts)}` : '';
  const notRefreshing = hold && `Not refreshing${whose}: ${describeHold(hold)}`;
  const selected = selectionQuantity(state.selection);
  return (
    <header className="page-header">
      <h1>
        <Icon name={section.icon} />
        {section.label}
      </h1>
      <div className="page-words">
        <span ref={badgeRef} className="page-badge" />
        {notRefreshing && (
          <CutShort className="hold" whole={notRefreshing}>
            <Caption icon="pause" tone="warn">
              {notRefreshing}
            </Caption>
          </CutShort>
        )}
        {selected > 0 && (
          <Caption icon="list-checks" tone="accent">
            {selected.toLocaleString()} selected
          </Caption>
        )}
        {scope !== null && state.engine.kind !== 'gone' && (
          <ConnectionPill summary={describeStanding(standingOf(state, scope))} />
        )}
        {state.engine.kind !== 'gone' && <StatusText status={state.status} />}
        <span className="toast-room" />
      </div>
      {/* At the end, where no other words beside them move them under the pointer. */}
      <div ref={actionsRef} className="actions" />
    </header>
  );
}

function ConnectionPill({ summary }: { summary: ReturnType<typeof describeStanding> }) {
  return (
    <span className="connection cut" title={summary.detail}>
      <i className="dot" data-tone={summary.tone} />
      {summary.label}
    </span>
  );
}

const STATUS_GLYPHS = { busy: 'loader', idle: 'check-circle', error: 'alert-circle' } as const;

function StatusText({ status }: { status: StatusLine }) {
  return (
    <div className="status-line" data-tone={status.tone} role="status">
      <Icon name={STATUS_GLYPHS[status.tone]} size={14} />
      <CutShort className="cut" whole={status.message}>
        {status.message}
      </CutShort>
    </div>
  );
}

/** Words that a narrow window has no room for; pointer and keyboard get them whole. */
function CutShort(props: { className: string; whole: string; children: ReactNode }) {
  const { className, whole, children } = props;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches the whole of it here.
    <span className={className} title={whole} tabIndex={0}>
      {children}
    </span>
  );
}
