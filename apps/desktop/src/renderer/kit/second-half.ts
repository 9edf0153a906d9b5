import { DOUBLE_CLICK_MS } from '../lib/double-click.ts';

/** Each of these opens, closes or moves by a press in another. */
const PARTS = '.split > *, .rail-split > *, .dock, .toast, [role="dialog"]';

/** A hand in a hurry moves between the halves, and a browser counts anew from the third pixel on. */
const NEAR_PX = 8;

interface Press {
  part: Element | null;
  /** One with words: those may send. */
  button: Element | null;
  atMs: number;
  x: number;
  y: number;
}

function pressOf({ target, timeStamp, clientX, clientY }: MouseEvent): Press {
  const around = (selector: string) =>
    target instanceof Element ? target.closest(selector) : null;
  return {
    part: around(PARTS),
    button: around('.button'),
    atMs: timeStamp,
    x: clientX,
    y: clientY,
  };
}

function isHurried(first: Press, { atMs, x, y }: Press): boolean {
  const isNear = Math.max(Math.abs(x - first.x), Math.abs(y - first.y)) <= NEAR_PX;
  return isNear && atMs - first.atMs < DOUBLE_CLICK_MS;
}

/**
 * The first half of a double press may bring another button or part of the window under the pointer. The
 * second half presses nothing there, and takes not even the focus.
 */
export function keepSecondHalf(): () => void {
  let first: Press | null = null;
  let isAstray = false;
  const hearDown = (event: MouseEvent) => {
    const press = pressOf(event);
    const isSecond = event.detail > 1 || (first !== null && isHurried(first, press));
    isAstray = isSecond && (press.part !== first?.part || press.button !== first.button);
    if (isAstray) event.preventDefault();
    if (!isSecond) first = press;
  };
  const hearClick = (event: MouseEvent) => {
    // A key presses a button without a count.
    if (!isAstray || event.detail === 0) return;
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
