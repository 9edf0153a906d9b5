import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { Icon } from './icon.tsx';
import { placeTip, type TipPlace } from './place-tip.ts';

interface TipProps {
  /** The explanation. */
  content: ReactNode;
  /** What it explains; without it a small info button stands there. */
  children?: ReactNode;
  /** Names the info button. */
  label?: string;
  wide?: boolean;
  /** Makes the trigger a control of its own, which `pressLabel` names. */
  onPress?: () => void;
  pressLabel?: string;
  /** How much higher the bubble stands, in pixels. */
  rise?: number;
}

/** An explanation that shows while the pointer or the focus is on the thing it explains. */
export function Tip({
  content,
  children,
  label = 'What this means',
  wide = false,
  onPress,
  pressLabel,
  rise = 0,
}: TipProps) {
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLElement | null>(null);
  const explanationId = useId();

  useEffect(() => {
    if (!open) return;
    const close = () => setOpen(false);
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      // Marks the key as used, so that an overlay around the trigger stays open.
      event.preventDefault();
      close();
    };
    window.addEventListener('keydown', closeOnEscape, true);
    window.addEventListener('scroll', close, true);
    return () => {
      window.removeEventListener('keydown', closeOnEscape, true);
      window.removeEventListener('scroll', close, true);
    };
  }, [open]);

  const events = {
    onPointerEnter: () => setOpen(true),
    onPointerLeave: () => setOpen(false),
    // A frame later, since the scroll that brings the trigger into sight would close it.
    onFocus: () => requestAnimationFrame(() => setOpen(trigger.current === document.activeElement)),
    onBlur: () => setOpen(false),
    onClick(event: MouseEvent) {
      event.stopPropagation();
      setOpen(!onPress);
      onPress?.();
    },
  };
  const info = children === undefined;

  return (
    <>
      {info || onPress ? (
        <button
          {...events}
          ref={(element) => {
            trigger.current = element;
          }}
          type="button"
          className={info ? 'tip-button' : 'tip-trigger'}
          aria-label={info ? label : pressLabel}
          aria-describedby={explanationId}
        >
          {info ? <Icon name="info" size={13} /> : children}
        </button>
      ) : (
        <span
          {...events}
          ref={trigger}
          className="tip-trigger"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard reaches the explanation here.
          tabIndex={0}
          aria-describedby={explanationId}
        >
          {children}
        </span>
      )}
      <span id={explanationId} className="unseen">
        {content}
      </span>
      {open && (
        <Bubble trigger={trigger} wide={wide} rise={rise}>
          {content}
        </Bubble>
      )}
    </>
  );
}

interface BubbleProps {
  trigger: RefObject<HTMLElement | null>;
  wide: boolean;
  rise: number;
  children: ReactNode;
}

const FOLLOW_MS = 250;

/** Drawn unseen once to be measured, and then beside what it explains, wherever that goes. */
export function Bubble({ trigger, wide, rise, children }: BubbleProps) {
  const bubble = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<TipPlace | null>(null);

  useLayoutEffect(() => {
    const follow = () => {
      if (!trigger.current || !bubble.current) return;
      const { offsetWidth: width, offsetHeight: height } = bubble.current;
      const around = trigger.current.getBoundingClientRect();
      const next = placeTip(around, { width, height }, window.innerWidth, rise);
      setPlace((was) => (was?.left === next.left && was.top === next.top ? was : next));
    };
    follow();
    const timer = setInterval(follow, FOLLOW_MS);
    return () => clearInterval(timer);
  }, [trigger, rise]);

  return createPortal(
    <div
      ref={bubble}
      className="tip"
      aria-hidden="true"
      data-wide={wide || undefined}
      data-below={place?.below || undefined}
      style={
        place ? { left: place.left, top: place.top } : { left: 0, top: 0, visibility: 'hidden' }
      }
    >
      {children}
    </div>,
    document.body,
  );
}
