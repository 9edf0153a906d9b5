import { bodyOf, expectKind, type KindId, type NotificationKind, type Severity } from './kinds.ts';

export interface NotificationRow extends Pick<NotificationKind, 'shape' | 'severity' | 'title'> {
  /** Random for an event; a condition has one id for each account. */
  id: string;
  kind: KindId;
  accountId: string | null;
  /** The item that it is about. */
  item: string | null;
  body: string;
  action: NotificationKind['action'];
  raisedAt: string;
  resolvedAt: string | null;
  /** The bell has been opened since it came. */
  seen: boolean;
  toast: 'showing' | 'gone';
}

/** Everything told since the window opened, the newest first. */
export interface NotificationState {
  rows: readonly NotificationRow[];
}

export const EMPTY_STATE: NotificationState = { rows: [] };

const TOAST_LIFETIME_MS: Readonly<Record<Severity, number>> = {
  info: 6000,
  success: 6000,
  warn: 10_000,
  error: 15_000,
};

interface About {
  accountId?: string;
  item?: string | null;
  variant?: string;
}

type Telling = About & { kind: KindId; at: string };

type NotificationAction =
  | ({ type: 'raise'; id: string } & Telling)
  | ({ type: 'assert' | 'resolve' } & Telling)
  | { type: 'close-toast'; id: string }
  | { type: 'mark-all-seen' };

/** An action that changes nothing answers the very same state: producers repeat themselves. */
export function notificationsAfter(
  state: NotificationState,
  action: NotificationAction,
): NotificationState {
  const { rows } = state;
  const change = (applies: (row: NotificationRow) => boolean, to: Partial<NotificationRow>) =>
    rows.some(applies)
      ? { rows: rows.map((row) => (applies(row) ? { ...row, ...to } : row)) }
      : state;
  switch (action.type) {
    case 'raise':
      return { rows: [build(expectKind(action.kind, 'event'), action.id, action), ...rows] };
    case 'assert': {
      const kind = expectKind(action.kind, 'condition');
      const id = conditionKey(action);
      if (rows.some((row) => row.id === id && isLive(row))) return state;
      return { rows: [build(kind, id, action), ...rows.filter((row) => row.id !== id)] };
    }
    case 'resolve': {
      expectKind(action.kind, 'condition');
      const id = conditionKey(action);
      return change((row) => row.id === id && isLive(row), {
        resolvedAt: action.at,
        toast: 'gone',
      });
    }
    case 'close-toast':
      return change(({ id, toast }) => id === action.id && toast === 'showing', { toast: 'gone' });
    case 'mark-all-seen':
      return change(({ seen }) => !seen, { seen: true });
  }
}

function conditionKey({ kind, accountId = '' }: Telling): string {
  return `${kind}:${accountId}`;
}

function build(kind: NotificationKind, id: string, telling: Telling): NotificationRow {
  const { shape, severity, title, action } = kind;
  const { accountId, item, variant, at } = telling;
  return {
    id,
    kind: telling.kind,
    shape,
    severity,
    accountId: accountId ?? null,
    item: item ?? null,
    title,
    body: bodyOf(kind, variant),
    action: action && { ...action, route: { ...action.route, ...(accountId && { accountId }) } },
    raisedAt: at,
    resolvedAt: null,
    seen: false,
    toast: 'showing',
  };
}

export interface NotificationOperations {
  raise(kind: KindId, about?: About): void;
  assert(kind: KindId, about?: About): void;
  resolve(kind: KindId, accountId?: string): void;
  closeToast(id: string): void;
  markAllSeen(): void;
}

export function operationsOf(
  dispatch: (action: NotificationAction) => void,
): NotificationOperations {
  const at = () => new Date().toISOString();
  return {
    raise: (kind, about) =>
      dispatch({ type: 'raise', id: crypto.randomUUID(), kind, ...about, at: at() }),
    assert: (kind, about) => dispatch({ type: 'assert', kind, ...about, at: at() }),
    resolve: (kind, accountId) => dispatch({ type: 'resolve', kind, accountId, at: at() }),
    closeToast: (id) => dispatch({ type: 'close-toast', id }),
    markAllSeen: () => dispatch({ type: 'mark-all-seen' }),
  };
}

function expiresAt({ raisedAt, severity }: NotificationRow): number {
  return Date.parse(raisedAt) + TOAST_LIFETIME_MS[severity];
}

function showing({ rows }: NotificationState, now: number): NotificationRow[] {
  return rows.filter((row) => row.toast === 'showing' && now < expiresAt(row));
}

/** There is room for one: what stays in sight longest goes first, and of that the newest. */
export function toastOf(
  state: NotificationState,
  now: number,
): { shown: NotificationRow | undefined; more: number } {
  const rows = showing(state, now);
  const lifetime = ({ severity }: NotificationRow) => TOAST_LIFETIME_MS[severity];
  const [shown] = rows.toSorted((one, other) => lifetime(other) - lifetime(one));
  return { shown, more: Math.max(0, rows.length - 1) };
}

export function nextToastExpiry(state: NotificationState, now: number): number | null {
  const rows = showing(state, now);
  return rows.length === 0 ? null : Math.min(...rows.map(expiresAt));
}

export function unseenCount({ rows }: NotificationState): number {
  return rows.filter(({ seen }) => !seen).length;
}

function isLive({ shape, resolvedAt }: NotificationRow): boolean {
  return shape === 'condition' && resolvedAt === null;
}

export function centre({ rows }: NotificationState): Record<'now' | 'earlier', NotificationRow[]> {
  return { now: rows.filter(isLive), earlier: rows.filter((row) => !isLive(row)) };
}
