/**
 * As the `ref` of a region: when a press has taken away what had the focus, a place in the region
 * takes it, or the keyboard would start again at the top of the window. That place does nothing by
 * itself, so a second press of the same key is no press of something else.
 */
export function keepFocus(region: HTMLElement | null): (() => void) | undefined {
  if (region === null) return;
  let last: Node | null = null;
  const note = ({ target }: FocusEvent) => {
    last = target as Node;
  };
  const watch = new MutationObserver(() => {
    if (!last || last.isConnected || document.activeElement !== document.body) return;
    last = null;
    region.querySelector<HTMLElement>('[data-focus-home]')?.focus({ preventScroll: true });
  });
  region.addEventListener('focusin', note);
  watch.observe(region, { childList: true, subtree: true });
  return () => {
    region.removeEventListener('focusin', note);
    watch.disconnect();
  };
}
