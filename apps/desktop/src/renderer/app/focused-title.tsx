import { useEffect, useRef, useState } from 'react';
import { Bubble } from '../kit/tip.tsx';

/** A mouse has to rest on a control for about as long. */
const REST_MS = 500;

/** A text field that is pressed shows its focus too, so the end of the press counts as well. */
const ENDS = ['focusout', 'keydown', 'pointerdown', 'pointerup', 'scroll'] as const;

/** A browser shows a hover text to the mouse alone. This shows that of what the keyboard is on. */
export function FocusedTitle() {
  const [title, setTitle] = useState('');
  const focused = useRef<HTMLElement>(null);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const hide = () => {
      clearTimeout(timer);
      setTitle('');
    };
    const follow = ({ target }: FocusEvent) => {
      // What is taken away while it has the focus never tells that it has lost it.
      hide();
      if (!(target instanceof HTMLElement) || !target.matches(':focus-visible')) return;
      focused.current = target;
      timer = setTimeout(() => setTitle(target.title), REST_MS);
    };
    for (const end of ENDS) window.addEventListener(end, hide, true);
    window.addEventListener('focusin', follow);
    return () => {
      clearTimeout(timer);
      for (const end of ENDS) window.removeEventListener(end, hide, true);
      window.removeEventListener('focusin', follow);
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
