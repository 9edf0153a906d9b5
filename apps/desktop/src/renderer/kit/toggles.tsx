import { type KeyboardEvent, type ReactElement, type ReactNode, useId } from 'react';
import { type GlyphName, Icon } from './icon.tsx';

interface PillProps {
  selected: boolean;
  onClick: () => void;
  disabled?: boolean;
  icon?: GlyphName;
  children: ReactNode;
}

export function Pill({ selected, onClick, disabled, icon, children }: PillProps) {
  return (
    <button
      type="button"
      className="pill"
      aria-pressed={selected}
      disabled={disabled}
      onClick={onClick}
    >
      {icon && <Icon name={icon} size={13} />}
      {children}
    </button>
  );
}

interface SegmentedOption<Id extends string> {
  id: Id;
  label: string;
  /** A glyph's name, or an element such as a venue's mark. */
  icon?: GlyphName | ReactElement;
  count?: number;
}

interface SegmentedProps<Id extends string> {
  value: Id;
  options: readonly SegmentedOption<Id>[];
  onChange: (id: Id) => void;
  disabled?: boolean;
  label: string;
}

export function Segmented<Id extends string>({
  value,
  options,
  onChange,
  disabled,
  label,
}: SegmentedProps<Id>) {
  return (
    <div className="segmented" role="tablist" aria-label={label} onKeyDown={moveAlongTabs}>
      {options.map((option) => (
        <button
          key={option.id}
          type="button"
          role="tab"
          aria-selected={option.id === value}
          disabled={disabled}
          onClick={() => onChange(option.id)}
        >
          {typeof option.icon === 'string' ? <Icon name={option.icon} size={14} /> : option.icon}
          {option.label}
          {option.count !== undefined && option.count > 0 && (
            <span className="count">{option.count.toLocaleString()}</span>
          )}
        </button>
      ))}
    </div>
  );
}

/** Arrow keys walk a row of tabs, as people expect of one; Enter or Space chooses. */
export function moveAlongTabs(event: KeyboardEvent<HTMLElement>) {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]:enabled')];
  const at = tabs.indexOf(document.activeElement as HTMLElement);
  if (at < 0) return;
  const next = {
    ArrowLeft: tabs[at - 1] ?? tabs.at(-1),
    ArrowRight: tabs[at + 1] ?? tabs[0],
    Home: tabs[0],
    End: tabs.at(-1),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

interface CheckProps {
  checked: boolean;
  onChange: () => void;
  disabled?: boolean;
  label: string;
  indeterminate?: boolean;
  tabIndex?: number;
}

/** A check box that stands inside rows and tiles; pressing it does not press what is around it. */
export function Check({ checked, onChange, disabled, label, indeterminate, tabIndex }: CheckProps) {
  const mixed = !checked && indeterminate;
  return (
    <button
      type="button"
      className="check"
      tabIndex={tabIndex}
      aria-pressed={checked}
      aria-label={label}
      data-mixed={mixed || undefined}
      disabled={disabled}
      onClick={(event) => {
        event.stopPropagation();
        onChange();
      }}
      onKeyDown={(event) => {
        if (event.key === 'Enter' || event.key === ' ') event.stopPropagation();
      }}
    >
      {(checked || mixed) && <Icon name={checked ? 'check' : 'minus'} size={12} strokeWidth={3} />}
    </button>
  );
}

interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
  label: string;
  hint?: ReactNode;
}

export function Switch({ checked, onChange, disabled, label, hint }: SwitchProps) {
  const id = useId();
  return (
    <label className="switch">
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        aria-labelledby={`${id}-label`}
        aria-describedby={hint ? `${id}-hint` : undefined}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span id={`${id}-label`}>{label}</span>
      {hint && (
        <span id={`${id}-hint`} className="hint">
          {hint}
        </span>
      )}
    </label>
  );
}
