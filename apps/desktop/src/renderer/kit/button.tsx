import { type ComponentProps, useEffect, useRef, useState } from 'react';
import { type GlyphName, Icon } from './icon.tsx';

/**
 * A button without a look. A browser drops the focus of one that is disabled, as many are by their
 * own press; so while this one has the focus it only says that it is disabled, and takes no press.
 */
export function BareButton({
  disabled = false,
  onClick,
  onFocus,
  onBlur,
  ...rest
}: ComponentProps<'button'>) {
  const [focused, setFocused] = useState(false);
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled && !focused}
      aria-disabled={disabled || undefined}
      onClick={disabled ? (event) => event.preventDefault() : onClick}
      onFocus={(event) => {
        setFocused(true);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        setFocused(false);
        onBlur?.(event);
      }}
    />
  );
}

interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'default' | 'primary' | 'ghost' | 'subtle' | 'danger';
  size?: 'sm' | 'md' | 'lg';
  icon?: GlyphName;
  iconRight?: GlyphName;
  /** Shows a spinner in the leading glyph's place; the button cannot be pressed meanwhile. */
  loading?: boolean;
  /** Takes every press of a quick row, as a page turner does. */
  repeats?: boolean;
}

/**
 * A button with words. It takes the first half of a double press alone: the second often meets what the
 * first has only just brought under the pointer, and would send what nobody has read.
 */
export function Button({
  variant = 'default',
  size = 'md',
  icon,
  iconRight,
  loading = false,
  repeats = false,
  type = 'button',
  className,
  disabled,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  const glyphSize = size === 'sm' ? 13 : 15;
  return (
    <BareButton
      {...rest}
      type={type}
      className={className ? `button ${className}` : 'button'}
      data-variant={variant}
      data-size={size}
      aria-busy={loading || undefined}
      disabled={disabled || loading}
      onClick={(event) => {
        if (event.detail < 2 || repeats) onClick?.(event);
        // It may be there to send a form.
        else event.preventDefault();
      }}
    >
      {loading ? (
        <Icon name="loader" size={14} strokeWidth={2.25} />
      ) : (
        icon && <Icon name={icon} size={glyphSize} />
      )}
      {children}
      {!loading && iconRight && <Icon name={iconRight} size={glyphSize} />}
    </BareButton>
  );
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: GlyphName;
  /** The accessible name and the hover text. */
  label: string;
  size?: 'sm' | 'md';
  /** The default one is framed, as a button with words is. */
  variant?: 'default' | 'ghost';
}

export function IconButton({
  icon,
  label,
  size = 'md',
  variant = 'ghost',
  type = 'button',
  className,
  ...rest
}: IconButtonProps) {
  return (
    <BareButton
      title={label}
      {...rest}
      type={type}
      className={className ? `icon-button ${className}` : 'icon-button'}
      data-variant={variant}
      data-size={size}
      aria-label={label}
    >
      <Icon name={icon} size={size === 'sm' ? 14 : 16} />
    </BareButton>
  );
}

const COPIED_MS = 1500;

export function CopyButton({ value, label }: { value: string; label: string }) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  async function copy() {
    try {
      await navigator.clipboard.writeText(value);
    } catch {
      return;
    }
    // A second press while "Copied" shows does not prolong it.
    if (copied) return;
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), COPIED_MS);
  }

  return (
    <IconButton
      size="sm"
      icon={copied ? 'check' : 'copy'}
      label={copied ? 'Copied' : label}
      onClick={copy}
    />
  );
}
