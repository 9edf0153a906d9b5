import { type ReactNode, useRef } from 'react';
import { type GlyphName, Icon } from './icon.tsx';

interface FieldProps {
  label: string;
  hint?: ReactNode;
  icon?: GlyphName;
  /** Label and control share one line. */
  inline?: boolean;
  children: ReactNode;
}

/** The whole field is the control's label, so a press on the words reaches the control. */
export function Field({ label, hint, icon, inline = false, children }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control comes in as content.
    <label className="field" data-inline={inline || undefined}>
      <span>{label}</span>
      {icon ? (
        <span className="input">
          <Icon name={icon} size={15} />
          {children}
        </span>
      ) : (
        children
      )}
      {hint && <span className="hint">{hint}</span>}
    </label>
  );
}

interface SearchInputProps {
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  label: string;
  width?: number | string;
}

export function SearchInput({
  value,
  onChange,
  placeholder = 'Search',
  label,
  width,
}: SearchInputProps) {
  const box = useRef<HTMLInputElement>(null);
  return (
    <span className="input" style={{ width }}>
      <Icon name="search" size={15} />
      <input
        ref={box}
        type="text"
        value={value}
        placeholder={placeholder}
        aria-label={label}
        spellCheck={false}
        onChange={(event) => onChange(event.target.value)}
      />
      {value !== '' && (
        <button
          type="button"
          className="input-clear"
          aria-label="Clear search"
          onClick={() => {
            onChange('');
            // The press takes the button away.
            box.current?.focus();
          }}
        >
          <Icon name="x" size={13} />
        </button>
      )}
    </span>
  );
}

interface SelectProps {
  value: string;
  onChange: (value: string) => void;
  label: string;
  disabled?: boolean;
  className?: string;
  /** Told before the list can open, in time to bring its choices. */
  onApproach?: () => void;
  children: ReactNode;
}

export function Select({
  value,
  onChange,
  label,
  disabled,
  className,
  onApproach,
  children,
}: SelectProps) {
  return (
    <span className={className ? `select ${className}` : 'select'}>
      <select
        value={value}
        aria-label={label}
        disabled={disabled}
        onPointerEnter={onApproach}
        onFocus={onApproach}
        onChange={(event) => onChange(event.target.value)}
      >
        {children}
      </select>
      <Icon name="chevron-down" size={13} />
    </span>
  );
}
