import { type RefObject, useEffect } from 'react';

const TEXT_FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';

/** Ctrl+F anywhere in the window, or "/" outside a text field, goes to the search box. */
export function useSearchShortcut(box: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented, target } = event;
      if (defaultPrevented || altKey || shiftKey) return;
      const withControl = ctrlKey || metaKey;
      const inText = target instanceof Element && target.closest(TEXT_FIELDS) !== null;
      const isShortcut = withControl ? key.toLowerCase() === 'f' : key === '/' && !inText;
      const isOnScreen = box.current?.offsetParent != null;
      if (!isShortcut || !isOnScreen || document.querySelector('[aria-modal="true"]')) return;
      event.preventDefault();
      box.current?.focus();
      box.current?.select();
    }
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [box]);
}
