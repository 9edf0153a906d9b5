/** Each of these opens, closes or moves by a press in another. */
const PARTS = '.split > *, .rail-split > *, .dock, [role="dialog"]';

/**
 * The first half of a double press may bring another part of the window under the pointer. The second
 * half presses nothing there, and takes not even the focus.
 */
export function keepSecondHalf(): () => void {
  let pressed: Element | null = null;
  const partOf = ({ target }: Event) => (target instanceof Element ? target.closest(PARTS) : null);
  const hearDown = (event: MouseEvent) => {
    if (event.detail < 2) pressed = partOf(event);
    else if (partOf(event) !== pressed) event.preventDefault();
  };
  const hearClick = (event: MouseEvent) => {
    if (event.detail < 2 || partOf(event) === pressed) return;
    event.preventDefault();
    event.stopPropagation();
  };
  document.addEventListener('mousedown', hearDown, true);
  document.addEventListener('click', hearClick, true);
  return () => {
    document.removeEventListener('mousedown', hearDown, true);
    document.removeEventListener('click', hearClick, true);
  };
}
