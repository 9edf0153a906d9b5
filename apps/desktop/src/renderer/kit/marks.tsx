import type { CSSProperties, ReactNode } from 'react';
import { unbroken } from '../lib/money/format.ts';
import { type GlyphName, Icon } from './icon.tsx';
import { useTabIndex } from './paged/walk.tsx';

/** A state, never decoration. The style sheet turns each word into a colour. */
export type Tone =
  | 'positive'
  | 'negative'
  | 'warn'
  | 'error'
  | 'accent'
  | 'quiet'
  | 'neutral'
  | 'info'
  | 'success'
  | 'unknown'
  | 'live'
  | 'partial'
  | 'blocked'
  | 'offline'
  | 'connecting';

/** A mark that has more to say under the pointer says it to the keyboard, too. */
function useTitle(title: string | undefined) {
  const tabIndex = useTabIndex();
  return title ? { title, tabIndex } : {};
}

interface StatusBadgeProps {
  label: string;
  tone?: Tone;
  icon?: GlyphName;
  title?: string;
}

export function StatusBadge({ label, tone, icon, title }: StatusBadgeProps) {
  return (
    <span className="badge" data-shape="state" data-tone={tone} {...useTitle(title)}>
      {icon ? <Icon name={icon} size={12} /> : <i className="dot" data-tone={tone} />}
      {label}
    </span>
  );
}

interface MarkProps {
  tone?: Tone;
  icon?: GlyphName;
  title?: string;
  children: ReactNode;
}

export function Badge({ tone, icon, title, children }: MarkProps) {
  return (
    <span className="badge" data-tone={tone} {...useTitle(title)}>
      {icon && <Icon name={icon} size={12} />}
      {children}
    </span>
  );
}

export function Caption({ tone, icon, title, children }: MarkProps) {
  return (
    <span className="caption" data-tone={tone} {...useTitle(title)}>
      {icon && <Icon name={icon} size={12} />}
      <span>{typeof children === 'string' ? unbroken(children) : children}</span>
    </span>
  );
}

interface SkeletonProps {
  width?: number | string;
  height?: number;
  className?: string;
}

export function Skeleton({ width = '100%', height = 14, className }: SkeletonProps) {
  const size = {
    '--width': typeof width === 'number' ? `${width}px` : width,
    '--height': `${height}px`,
  } as CSSProperties;
  return (
    <i
      className={className ? `skeleton ${className}` : 'skeleton'}
      style={size}
      aria-hidden="true"
    />
  );
}

interface ProgressBarProps {
  value: number;
  max: number;
  tone?: Tone;
  label: string;
}

export function ProgressBar({ value, max, tone, label }: ProgressBarProps) {
  const filled = max > 0 ? Math.min(100, Math.max(0, (value / max) * 100)) : 0;
  return (
    <div
      className="progress"
      role="progressbar"
      aria-label={label}
      aria-valuenow={value}
      aria-valuemin={0}
      aria-valuemax={max}
      data-tone={tone}
    >
      <i style={{ width: `${filled}%` }} />
    </div>
  );
}
