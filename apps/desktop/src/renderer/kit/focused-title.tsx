import { useEffect, useRef, useState } from 'react';
import { Bubble } from './tip.tsx';

/** A mouse has to rest on a control for about as long. */
const REST_MS = 500;
const READ_AGAIN_MS = 250;

/** A text field that is pressed shows its focus too, so the end of the press counts as well. */
const ENDS = ['focusout', 'keydown', 'pointerdown', 'pointerup', 'scroll'] as const;

/** A browser shows a hover text to the mouse alone. This shows that of what a key has led to. */
export function FocusedTitle() {
  const [title, setTitle] = useState('');
  const focused = useRef<HTMLElement>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    /** A key is being answered. The window itself moves the focus too, and nobody asked it what is there. */
    let isKey = false;
    const hide = () => {
      clearTimeout(timer);
      setTitle('');
    };
    /** The control may say something else by now. */
    const read = () => {
      if (!focused.current?.isConnected) return hide();
      setTitle(focused.current.title);
      timer = setTimeout(read, READ_AGAIN_MS);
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
      timer = setTimeout(read, REST_MS);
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

  if (title === '') return null;
  return (
    <Bubble trigger={focused} wide={false} rise={0}>
      {title.split('\n').map((line) => (
        <span key={line} className="line">
          {line}
        </span>
      ))}
    </Bubble>
  );
}
