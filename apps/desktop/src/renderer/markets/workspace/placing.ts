import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { enterPrice } from './price-keys.ts';

const SLOT = '[data-slot="listing-workspace"]';
const FALLBACK_ANCHOR = { top: 56, right: 12 };
const GAP = 8;

type Place = RefObject<HTMLElement | null>;

/** The account bar's place for the pills, looked for after every draw. */
export function useSlot(): Element | null {
  const [slot, setSlot] = useState<Element | null>(null);
  useLayoutEffect(() => setSlot(document.querySelector(SLOT)));
  return slot;
}

/** Where the dock stands: at the right edge of the account bar, and under the line in which notifications show. */
export function usePillAnchor(pill: Place, open: boolean, slot: Element | null) {
  const [anchor, setAnchor] = useState(FALLBACK_ANCHOR);
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another slot it is another pill
  useLayoutEffect(() => {
    const button = pill.current;
    if (!open || !button) return;
    const side = button.closest('.account-aside') ?? button;
    const above = document.querySelector('.page-words') ?? button;
    const measure = () => {
      const top = Math.round(above.getBoundingClientRect().bottom + GAP);
      const edge = Math.round(window.innerWidth - side.getBoundingClientRect().right);
      const right = Math.max(FALLBACK_ANCHOR.right, edge);
      setAnchor((known) => (known.top === top && known.right === right ? known : { top, right }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(side);
    observer.observe(above);
    observer.observe(document.body);
    return () => observer.disconnect();
  }, [pill, open, slot]);
  return anchor;
}

/**
 * Hears a press beside the dock, and the keyboard leaving it for what may lie under it. `onLeave`
 * stays the same from draw to draw.
 */
export function useLeaving(dock: Place, pill: Place, onLeave: () => void): void {
  useEffect(() => {
    const isElsewhere = (event: Event) => {
      const path = event.composedPath();
      return ![dock, pill].some(({ current }) => current && path.includes(current));
    };
    /** Who presses a notification away goes on typing; where its button leads, the dock would lie above. */
    const isPutAway = ({ target }: Event) =>
      target instanceof Element && target.closest('.toast') && !target.closest('.toast .button');
    const hearPress = (event: MouseEvent) => {
      if (!isElsewhere(event) || isPutAway(event)) return;
      if (event.detail < 2) onLeave();
      // The second half of the double press that has unfolded it takes not even the focus.
      else event.preventDefault();
    };
    const hearFocus = (event: FocusEvent) => {
      const isFromDock = dock.current?.contains(event.relatedTarget as Node | null);
      if (isFromDock && isElsewhere(event)) onLeave();
    };
    document.addEventListener('mousedown', hearPress, true);
    document.addEventListener('focusin', hearFocus);
    return () => {
      document.removeEventListener('mousedown', hearPress, true);
      document.removeEventListener('focusin', hearFocus);
    };
  }, [dock, pill, onLeave]);
}

/** Takes the keyboard into the dock when it unfolds, and back to where it was when it has gone. */
export function useDockFocus(dock: Place, pill: Place): void {
  useEffect(() => {
    const before = document.activeElement;
    // A tile's button goes once the tile is busy, and the tile stays.
    const around = before?.parentElement?.closest('[tabindex]');
    // A refusal unfolds the dock while the person may be typing elsewhere.
    if (!before?.closest('input, select, textarea, iframe, [role="dialog"]')) {
      // A single row has nothing to price in bulk.
      const isEntered = enterPrice(dock.current?.querySelector('.dock-row:only-child'));
      if (!isEntered) dock.current?.querySelector<HTMLElement>('.bulk-toggle')?.focus();
    }
    return () => {
      if (document.activeElement !== document.body) return;
      const back = [before, around, pill.current].find(
        (place) => place?.isConnected && place !== document.body,
      );
      if (back instanceof HTMLElement) back.focus({ preventScroll: true });
    };
  }, [dock, pill]);
}
