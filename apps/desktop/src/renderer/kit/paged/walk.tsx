import {
  type CSSProperties,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { bringIntoSight } from '../into-sight.ts';

/** The Tab key reaches one cell of a list and then leaves it; the arrow keys walk among the cells. */
const ReachedByTab = createContext(true);

/** For the controls of a cell. */
export function useTabIndex(): 0 | -1 {
  return useContext(ReachedByTab) ? 0 : -1;
}

interface WalkedList {
  count: number;
  columns: number;
  /** How many lines are in sight at once. */
  lines: number;
}

/** The cell to which a key leads, or null when it leads nowhere. */
export function cellAfterKey(
  key: string,
  position: number,
  { count, columns, lines }: WalkedList,
): number | null {
  const last = count - 1;
  const steps: Record<string, number> = {
    ...(columns > 1 && { ArrowLeft: -1, ArrowRight: 1 }),
    ArrowUp: -columns,
    ArrowDown: columns,
    PageUp: -columns * lines,
    PageDown: columns * lines,
    Home: -position,
    End: last - position,
  };
  const step = steps[key];
  if (step === undefined) return null;
  const target = position + step;
  const lineOf = (cell: number) => Math.floor(cell / columns);
  const isBeyond = target < 0 || (target > last && lineOf(position) === lineOf(last));
  // A leap ends at the first or last cell; a single step past them leaves the list to the page.
  if (isBeyond && Math.abs(step) <= columns) return null;
  const next = Math.max(0, Math.min(last, target));
  return next === position ? null : next;
}

export interface Walk {
  /** The cell that Tab reaches; it is drawn wherever the list is scrolled to. */
  current: number;
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  onBlur: () => void;
  reach: (position: number) => void;
  hold: (position: number, cell: HTMLElement | null) => void;
}

/** `beginning` is another value whenever the list begins anew. */
export function useWalk(list: WalkedList, beginning: number): Walk {
  const [reached, setReached] = useState({ beginning, position: 0 });
  const position = reached.beginning === beginning ? reached.position : 0;
  const current = Math.max(0, Math.min(position, list.count - 1));
  const cells = useRef(new Map<number, HTMLElement>());
  /** Which control of the next cell takes the focus, once that cell is drawn. */
  const control = useRef<number | null>(null);
  const holdsFocus = useRef(false);
  useLayoutEffect(() => {
    const cell = cells.current.get(current);
    // The focus stays in the list when the cell that had it is taken away.
    const lost = holdsFocus.current && document.activeElement === document.body;
    if (cell && (control.current !== null || lost)) focusControl(cell, control.current ?? 0);
    control.current = null;
  });

  function reach(next: number): void {
    holdsFocus.current = true;
    if (next !== current) setReached({ beginning, position: next });
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { key, target, altKey, ctrlKey, metaKey } = event;
    const cell = cells.current.get(current);
    if (event.defaultPrevented || altKey || ctrlKey || metaKey || !cell) return;
    // In a field the keys move the caret.
    if ((target as HTMLElement).matches('input, select, textarea')) return;
    const from = controlsOf(cell).indexOf(target as HTMLElement);
    // From the first row of what an open cell holds, the way up leads to that cell itself.
    if (from < 0 && key === 'ArrowUp') {
      focusControl(cell, from);
    } else {
      const next = cellAfterKey(key, current, list);
      if (next === null) return;
      control.current = from;
      reach(next);
    }
    event.preventDefault();
  }

  return {
    current,
    onKeyDown,
    onBlur() {
      holdsFocus.current = false;
    },
    reach,
    hold(position, cell) {
      if (cell) cells.current.set(position, cell);
      else cells.current.delete(position);
    },
  };
}

/** A cell is one control by itself, or a row with several. */
function controlsOf(cell: HTMLElement): HTMLElement[] {
  const row = cell.firstElementChild;
  if (!(row instanceof HTMLElement)) return [];
  if (row.hasAttribute('tabindex')) return [row];
  return [...row.querySelectorAll<HTMLElement>(':scope > button, :scope > td button')];
}

function focusControl(cell: HTMLElement, wanted: number): void {
  const controls = controlsOf(cell);
  const press = controls.find((control) => control.matches('.row-press')) ?? controls[0];
  for (const control of [controls[wanted], press]) {
    control?.focus({ preventScroll: true });
    // A control that shows only under the pointer cannot take it.
    if (control && control === document.activeElement) {
      bringIntoSight(control);
      return;
    }
  }
}

interface CellProps {
  /** A row of a table is a body of its own, so that it can hold what belongs to it. */
  as?: 'div' | 'tbody';
  walk: Walk;
  position: number;
  className: string;
  style?: CSSProperties;
  /** What it holds is shown below its row. */
  expanded?: boolean;
  children: ReactNode;
}

export function Cell({
  as: Element = 'div',
  walk,
  position,
  className,
  style,
  expanded,
  children,
}: CellProps) {
  return (
    <Element
      ref={(cell) => walk.hold(position, cell)}
      className={className}
      style={style}
      data-expanded={expanded || undefined}
      onFocus={() => walk.reach(position)}
    >
      <ReachedByTab value={position === walk.current}>{children}</ReachedByTab>
    </Element>
  );
}
