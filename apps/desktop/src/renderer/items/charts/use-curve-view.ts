import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useLatest } from '../../lib/latest.ts';
import type { CurveReading } from './curve-layers.ts';
import {
  type Box,
  boxBetween,
  nearest,
  type Plane,
  planeOf,
  readingBeside,
  viewAfterDrag,
  viewAfterKey,
  viewAfterWheel,
  viewOfBox,
  zoomCentre,
} from './curve-plane.ts';
import { type Pixel, pixelIn, useWidth } from './drawing.tsx';
import { type ChartView, clampView, sameView } from './view.ts';

/** A press that strays no further than this is still a click. */
const CLICK_PX = 2;

interface Drag {
  mode: 'pan' | 'box';
  from: Pixel;
  /** As it was at the press. */
  plane: Plane;
  hasMoved: boolean;
}

const isOnButton = ({ target }: MouseEvent) =>
  target instanceof Element && target.closest('.chart-zoom') !== null;

/** What is seen of the float chart, and how wheel, pointer and keys change it. */
export function useCurveView(extent: ChartView, log: boolean, readings: readonly CurveReading[]) {
  const { element, width, measure } = useWidth(720);
  /** None stands for all there is, however much that becomes. */
  const [view, setView] = useState<ChartView | null>(null);
  const [tip, setTip] = useState<CurveReading | null>(null);
  const [box, setBox] = useState<Box | null>(null);
  const drag = useRef<Drag | null>(null);

  const plane = useMemo(
    () => planeOf(clampView(view ?? extent, extent, log), log, width),
    [view, extent, log, width],
  );
  const zoomed = !sameView(plane.view, extent);

  /** Several turns of the wheel can come within one frame, and each begins where the last ended. */
  function apply(change: (plane: Plane) => ChartView): void {
    setView((held) => {
      const before = planeOf(clampView(held ?? extent, extent, log), log, width);
      const next = clampView(change(before), extent, log);
      return sameView(next, extent) ? null : next;
    });
    setTip(null);
  }

  function reset(): void {
    setView(null);
    setTip(null);
    setBox(null);
  }

  const onWheel = useLatest((event: WheelEvent) => {
    if (!element || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    const pointer = pixelIn(element, event);
    apply((before) => viewAfterWheel(before, pointer, event));
  });
  // React's own wheel listener is passive, and could not keep the whole window from zooming.
  useEffect(() => {
    element?.addEventListener('wheel', onWheel, { passive: false });
    return () => element?.removeEventListener('wheel', onWheel);
  }, [element, onWheel]);

  function onPointerDown(event: PointerEvent): void {
    if (event.button !== 0 || isOnButton(event)) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const from = pixelIn(event.currentTarget, event);
    drag.current = { mode: event.shiftKey ? 'box' : 'pan', from, plane, hasMoved: false };
    setTip(null);
  }

  function onPointerMove(event: PointerEvent): void {
    const to = pixelIn(event.currentTarget, event);
    const held = drag.current;
    if (!held) {
      setTip(nearest(readings, plane, to));
    } else if (held.mode === 'box') {
      setBox(boxBetween(held.from, to));
    } else {
      held.hasMoved ||= Math.abs(to.x - held.from.x) + Math.abs(to.y - held.from.y) > CLICK_PX;
      if (held.hasMoved) apply(() => viewAfterDrag(held.plane, held.from, to));
    }
  }

  function endDrag(): void {
    const boxed = box && viewOfBox(plane, box);
    if (boxed) apply(() => boxed);
    drag.current = null;
    setBox(null);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key, shiftKey } = event;
    const next = viewAfterKey(plane, key);
    if (shiftKey && (key === 'ArrowLeft' || key === 'ArrowRight')) {
      setTip(readingBeside(readings, plane, tip, key === 'ArrowLeft' ? -1 : 1));
    } else if (next) {
      apply(() => next);
    } else if (key === '0') {
      reset();
    } else if (key === 'Escape' && (tip || zoomed)) {
      event.stopPropagation();
      if (tip) setTip(null);
      else reset();
    } else {
      return;
    }
    event.preventDefault();
  }

  return {
    plane,
    zoomed,
    tip,
    box,
    reset,
    zoomBy: (factor: number) => apply((before) => zoomCentre(before, factor)),
    /** For the chart's own element. */
    controls: {
      ref: measure,
      onPointerDown,
      onPointerMove,
      onPointerUp: endDrag,
      onPointerCancel: endDrag,
      onPointerLeave: ({ pointerType }: PointerEvent) => pointerType === 'mouse' && setTip(null),
      // Two quick presses on "Zoom in" mean twice the zoom.
      onDoubleClick: (event: MouseEvent) => isOnButton(event) || reset(),
      onKeyDown,
      onBlur: () => setTip(null),
    },
  };
}
