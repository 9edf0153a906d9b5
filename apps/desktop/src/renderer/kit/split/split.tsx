import {
  type CSSProperties,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useRef,
  useState,
} from 'react';
import { readLocal, writeLocal } from '../../lib/local-storage.ts';
import {
  clampInspectorWidth,
  INSPECTOR_DEFAULT_WIDTH,
  INSPECTOR_MAX_WIDTH,
  INSPECTOR_MIN_WIDTH,
  LAYOUTS,
  readInspectorWidth,
  type SplitLayout,
  widthAfterKey,
} from './width.ts';

interface InspectorSplitProps {
  layout: SplitLayout;
  /** A list to the left of the main pane. Such a page arranges itself by its own width. */
  rail?: ReactNode;
  /** Without one the main pane takes its room. */
  inspector: ReactNode;
  children: ReactNode;
}

const layouts = Object.keys(LAYOUTS) as SplitLayout[];

/** A page's main pane with an inspector beside it, as wide as the trader drags it. */
export function InspectorSplit({ layout, rail, inspector, children }: InspectorSplitProps) {
  const frame = useRef<HTMLDivElement>(null);
  const [widths, setWidths] = useState(
    () => new Map(layouts.map((id) => [id, readInspectorWidth(readLocal(LAYOUTS[id].widthKey))])),
  );
  const width = widths.get(layout) ?? INSPECTOR_DEFAULT_WIDTH;
  function commit(next: number): void {
    writeLocal(LAYOUTS[layout].widthKey, String(next));
    setWidths(new Map(widths).set(layout, next));
  }
  const split = (
    <div
      ref={frame}
      className={rail ? 'rail-split' : 'split'}
      style={
        {
          '--inspector': `${width}px`,
          '--main-min': `${LAYOUTS[layout].mainMinWidth}px`,
        } as CSSProperties
      }
    >
      {rail && <div className="rail">{rail}</div>}
      <section className="pane">{children}</section>
      {inspector && (
        <InspectorDivider frame={frame} layout={layout} width={width} onCommit={commit} />
      )}
      {inspector}
    </div>
  );
  return rail ? <div className="rail-page">{split}</div> : split;
}

interface DividerProps {
  frame: RefObject<HTMLElement | null>;
  layout: SplitLayout;
  width: number;
  onCommit: (width: number) => void;
}

interface Drag {
  pointerId: number;
  startX: number;
  startWidth: number;
  room: number;
  width: number;
  moved: boolean;
}

function InspectorDivider({ frame, layout, width, onCommit }: DividerProps) {
  const drag = useRef<Drag | null>(null);
  const [dragging, setDragging] = useState(false);

  /** What both panes take now, or nothing while one of them is off screen. */
  function measure(): { width: number; room: number } | null {
    const main = frame.current?.querySelector(':scope > .pane')?.getBoundingClientRect();
    const column = frame.current?.lastElementChild?.getBoundingClientRect();
    if (!main?.width || !column?.width) return null;
    return { width: column.width, room: main.width + column.width };
  }

  function start(event: PointerEvent<HTMLElement>): void {
    const now = event.button === 0 ? measure() : null;
    if (now === null) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const { pointerId, clientX: startX } = event;
    const { room, width: startWidth } = now;
    drag.current = { pointerId, startX, startWidth, room, width: startWidth, moved: false };
    setDragging(true);
  }

  function move({ pointerId, clientX }: PointerEvent): void {
    const current = drag.current;
    if (current?.pointerId !== pointerId) return;
    const wanted = current.startWidth + current.startX - clientX;
    const next = clampInspectorWidth(wanted, current.room, layout);
    if (next === current.width) return;
    Object.assign(current, { width: next, moved: true });
    // Shown at once; the width is settled when the drag ends.
    frame.current?.style.setProperty('--inspector', `${next}px`);
  }

  function end({ pointerId }: PointerEvent): void {
    const current = drag.current;
    if (current?.pointerId !== pointerId) return;
    drag.current = null;
    setDragging(false);
    if (current.moved) onCommit(current.width);
  }

  function commit(next: number): void {
    const now = measure();
    if (now) onCommit(clampInspectorWidth(next, now.room, layout));
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      className="divider"
      role="separator"
      tabIndex={0}
      aria-label="Resize item inspector"
      aria-orientation="vertical"
      aria-valuemin={INSPECTOR_MIN_WIDTH}
      aria-valuemax={INSPECTOR_MAX_WIDTH}
      aria-valuenow={width}
      title="Drag to resize. Double-click to reset."
      data-dragging={dragging || undefined}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onDoubleClick={() => commit(INSPECTOR_DEFAULT_WIDTH)}
      onKeyDown={(event) => {
        const now = measure();
        const next = now && widthAfterKey(event.key, clampInspectorWidth(width, now.room, layout));
        if (next === null) return;
        event.preventDefault();
        commit(next);
      }}
    />
  );
}
