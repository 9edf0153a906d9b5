import { useEffect, useRef, useState } from 'react';
import { Bubble } from '../kit/tip.tsx';

/** A mouse has to rest on a control for about as long. */
const REST_MS = 500;
const FOLLOW_MS = 250;

/** A text field that is pressed shows its focus too, so the end of the press counts as well. */
const ENDS = ['focusout', 'keydown', 'pointerdown', 'pointerup', 'scroll'] as const;

interface Shown {
  text: string;
  /** Where the control stands; elsewhere, the text is placed anew. */
  place: string;
}

/** A browser shows a hover text to the mouse alone. This shows that of what a key has led to. */
export function FocusedTitle() {
  const [shown, setShown] = useState<Shown | null>(null);
  const focused = useRef<HTMLElement>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    /** A key is being answered. The window itself moves the focus too, and nobody asked it what is there. */
    let isKey = false;
    const hide = () => {
      clearTimeout(timer);
      setShown(null);
    };
    /** The control may say something else by now, or stand elsewhere. */
    const follow = () => {
      const control = focused.current;
      if (!control?.isConnected) return hide();
      const { left, top, width } = control.getBoundingClientRect();
      const now = { text: control.title, place: `${left} ${top} ${width}` };
      setShown((was) => (was?.text === now.text && was.place === now.place ? was : now));
      timer = setTimeout(follow, FOLLOW_MS);
    };
    const note = () => {
      isKey = true;
      setTimeout(() => {
        isKey = false;
      });
    };
    const begin = ({ target }: FocusEvent) => {
      // What is taken away while it has the focus never tells that it has lost it.
      hide();
      if (!isKey || !(target instanceof HTMLElement) || !target.matches(':focus-visible')) return;
      focused.current = target;
      timer = setTimeout(follow, REST_MS);
    };
    for (const end of ENDS) window.addEventListener(end, hide, true);
    window.addEventListener('keydown', note, true);
    window.addEventListener('focusin', begin);
    return () => {
      clearTimeout(timer);
      for (const end of ENDS) window.removeEventListener(end, hide, true);
      window.removeEventListener('keydown', note, true);
      window.removeEventListener('focusin', begin);
    };
  }, []);

  if (!shown?.text) return null;
  return (
    <Bubble key={`${shown.place} ${shown.text}`} trigger={focused} wide={false} rise={0}>
      {shown.text.split('\n').map((line) => (
        <span key={line} className="line">
          {line}
        </span>
      ))}
    </Bubble>
  );
}
