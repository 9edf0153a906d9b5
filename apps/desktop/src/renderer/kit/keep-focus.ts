/** Whatever knows a better place for the focus has taken it by then. */
const SETTLED_MS = 50;

/**
 * Keeps the keyboard's place in the window. A press may take away the very thing that had the focus,
 * and the keyboard would start again at the top. Then what stood around it takes the focus: Tab goes
 * on from there, and a second press of the same key is no press of something else.
 */
export function keepFocus(): () => void {
  /** What was focused last and all that stood around it, from the inside out. */
  let places: EventTarget[] = [];
  /** The ring is for the keyboard: after a press of the mouse it would frame a whole page. */
  let focusVisible = true;
  const heed = ({ type }: Event) => {
    focusVisible = type === 'keydown';
  };
  const note = (event: FocusEvent) => {
    places = event.composedPath();
  };
  function goOn(): void {
    const around = places.slice(1, places.indexOf(document.body) + 1);
    setTimeout(goOnFrom, SETTLED_MS, around, { preventScroll: true, focusVisible });
    places = [];
  }
  // What is only hidden loses the focus as well, a moment later.
  const noteLoss = ({ target, relatedTarget }: FocusEvent) => {
    if (!relatedTarget && target instanceof HTMLElement && !target.checkVisibility()) goOn();
  };
  // Whoever presses beside everything has given the focus up, and a ring would come out of nowhere.
  const forget = () => {
    if (document.activeElement === document.body) places = [];
  };
  const watch = new MutationObserver(() => {
    if (places[0] instanceof HTMLElement && !places[0].isConnected) goOn();
  });
  document.addEventListener('pointerdown', heed, true);
  document.addEventListener('keydown', heed, true);
  document.addEventListener('focusin', note);
  document.addEventListener('focusout', noteLoss);
  document.addEventListener('click', forget, true);
  watch.observe(document.body, { childList: true, subtree: true });
  return () => {
    document.removeEventListener('pointerdown', heed, true);
    document.removeEventListener('keydown', heed, true);
    document.removeEventListener('focusin', note);
    document.removeEventListener('focusout', noteLoss);
    document.removeEventListener('click', forget, true);
    watch.disconnect();
  };
}

function goOnFrom(places: readonly HTMLElement[], options: FocusOptions): void {
  for (const around of places) {
    if (document.activeElement !== document.body) return;
    if (!around.checkVisibility()) continue;
    // Where a whole section or page has gone, the keyboard goes on in the one that is shown.
    const homes = around.querySelectorAll<HTMLElement>('[data-focus-home]:not(:disabled)');
    const place = [...homes].at(-1) ?? around;
    if (place.tabIndex < 0 && !place.hasAttribute('tabindex')) {
      place.tabIndex = -1;
      place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
    }
    place.focus(options);
  }
}
