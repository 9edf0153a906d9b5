/*
 * Stateless building blocks for the renderer's panels: headers, titles, metrics, empty states,
 * notices and lists of labelled values. Props go in and markup comes out, and the one piece of
 * state is whether a panel header shows its explanation. A tone ends up in a `data-tone`
 * attribute, where styles can pick it up, and a notice also chooses its glyph by it. Optional
 * parts leave no wrapper behind when they are not given.
 */
import { type CSSProperties, type ReactNode, useId, useState } from 'react';
import { IconButton } from './button.tsx';
import { type GlyphName, Icon, Spinner } from './icon.tsx';
import type { Tone } from './marks.tsx';

interface PanelProps {
  className?: string;
  tone?: Tone;
  children: ReactNode;
}

/**
 * The caller's class is added to `panel` and never replaces it. Without a tone React leaves the
 * attribute out altogether.
 */
export function Panel({ className, tone, children }: PanelProps) {
  return (
    <section className={className ? `panel ${className}` : 'panel'} data-tone={tone}>
      {children}
    </section>
  );
}

interface PanelHeaderProps {
  title: string;
  subtitle?: ReactNode;
  icon?: GlyphName;
  /** Stands in the glyph's place. */
  mark?: ReactNode;
  actions?: ReactNode;
  badge?: ReactNode;
  /** An explanation that a small button shows and hides. */
  info?: { label: string; content: ReactNode };
}

/**
 * The header and its explanation come out as two siblings, so the parent lays out a second element
 * while the explanation is open. A `mark` of null or undefined gives way to the icon, but `false`
 * does not, and then neither is drawn.
 */
export function PanelHeader({
  title,
  subtitle,
  icon,
  mark,
  actions,
  badge,
  info,
}: PanelHeaderProps) {
  // Starts closed and lives with this header, so mounting it again closes the explanation.
  const [explained, setExplained] = useState(false);
  // Differs for each header, so several on one page can each point at their own explanation. The
  // button names it only while open, because the section is not in the document otherwise.
  const infoId = useId();
  return (
    <>
      <header className="panel-header">
        {mark ?? (icon && <Icon name={icon} />)}
        <div>
          <div className="panel-title">
            <h2>{title}</h2>
            {info && (
              <IconButton
                size="sm"
                icon="info"
                label={info.label}
                aria-expanded={explained}
                aria-controls={explained ? infoId : undefined}
                onClick={() => setExplained(!explained)}
              />
            )}
            {badge}
          </div>
          {subtitle && <div className="hint">{subtitle}</div>}
        </div>
        {actions && <div className="actions">{actions}</div>}
      </header>
      {info && explained && (
        <section id={infoId} className="panel-info" aria-label={info.label}>
          {info.content}
        </section>
      )}
    </>
  );
}

interface SectionTitleProps {
  icon?: GlyphName;
  actions?: ReactNode;
  children: ReactNode;
}

export function SectionTitle({ icon, actions, children }: SectionTitleProps) {
  return (
    <div className="section-title">
      {icon && <Icon name={icon} size={14} />}
      <h3>{children}</h3>
      {actions && <div className="actions">{actions}</div>}
    </div>
  );
}

interface MetricProps {
  label: string;
  value: ReactNode;
  note?: ReactNode;
  icon?: GlyphName;
  tone?: Tone;
}

export function Metric({ label, value, note, icon, tone }: MetricProps) {
  return (
    <div className="metric" data-tone={tone}>
      <span className="label">
        {icon && <Icon name={icon} size={14} />}
        {label}
      </span>
      <span className="value">{value}</span>
      {note && <span className="note">{note}</span>}
    </div>
  );
}

interface EmptyProps {
  title: string;
  hint?: ReactNode;
  /** "loader" shows that something is on its way. */
  icon?: GlyphName;
  action?: ReactNode;
}

export function Empty({ title, hint, icon = 'inbox', action }: EmptyProps) {
  // The glyph's name doubles as the switch: "loader" brings a spinner labelled with the title, and
  // a loading bar below the hint. Any other name is drawn as a plain icon.
  const loading = icon === 'loader';
  return (
    <div className="empty">
      {loading ? <Spinner size={22} label={title} /> : <Icon name={icon} size={22} />}
      <div className="title">{title}</div>
      {hint && <div className="detail">{hint}</div>}
      {loading && <div className="loading-bar" />}
      {action}
    </div>
  );
}

/**
 * Partial on purpose of lookup: a tone without an entry, such as the default `info`, falls back to
 * the `info` glyph in the notice.
 */
const NOTICE_GLYPHS: Partial<Record<Tone, GlyphName>> = {
  error: 'x-circle',
  warn: 'alert-triangle',
  success: 'check-circle',
  unknown: 'alert-circle',
  connecting: 'loader',
};

interface NoticeProps {
  tone?: Tone;
  title: ReactNode;
  action?: ReactNode;
  /** Gives it a button that puts it away. */
  onDismiss?: () => void;
  /**
   * Left out, the notice carries no role, so it is not marked as something to announce.
   */
  role?: 'alert' | 'status';
  children?: ReactNode;
}

/**
 * Keeps no memory of being dismissed. The button only calls `onDismiss`, and the notice stays
 * until the caller stops rendering it.
 */
export function Notice({ tone = 'info', title, action, onDismiss, role, children }: NoticeProps) {
  return (
    <div className="notice" data-tone={tone} role={role}>
      <Icon name={NOTICE_GLYPHS[tone] ?? 'info'} />
      <div>
        <div className="title">{title}</div>
        {children && <div className="detail">{children}</div>}
      </div>
      {action}
      {onDismiss && <IconButton size="sm" icon="x" label="Dismiss" onClick={onDismiss} />}
    </div>
  );
}

export interface KeyValueRow {
  /**
   * Also the React key of its row, so labels must differ within one list.
   */
  label: string;
  value: ReactNode;
  mono?: boolean;
}

export function KeyValue({
  rows,
  columns = 1,
}: {
  rows: readonly KeyValueRow[];
  /**
   * Reaches the stylesheet as the custom property `--columns`; the cast is there because
   * `CSSProperties` does not list custom names.
   */
  columns?: number;
}) {
  return (
    <dl className="key-values" style={{ '--columns': columns } as CSSProperties}>
      {rows.map((row) => (
        <div key={row.label}>
          <dt>{row.label}</dt>
          <dd className={row.mono ? 'mono' : undefined}>{row.value}</dd>
        </div>
      ))}
    </dl>
  );
}
