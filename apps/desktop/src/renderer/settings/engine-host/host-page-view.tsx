import { useEffect, useRef, useState } from 'react';
import type { HostPage } from '#shared/answers/engine-host.ts';
import { Notice } from '../../kit/panels.tsx';
import { engine } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';

const COVERS = '.drawer, .modal, [role=dialog], [role=alertdialog]';

/** Keeps a place free, over which the shell lays the host's page. Give each page its own key. */
export function HostPageView({ page: { id, title } }: { page: HostPage }) {
  const frame = useRef<HTMLDivElement>(null);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => (frame.current ? keepPlaced(id, frame.current, setError) : undefined), [id]);
  return (
    <>
      {error !== null && (
        <Notice role="status" tone="error" title="The host page could not be shown">
          {error}
        </Notice>
      )}
      <div ref={frame} className="host-page hint">
        {error === null && `Loading ${title} from the engine host…`}
      </div>
    </>
  );
}

/** Tells the shell where the page belongs, at most once a frame. Answers the operation that ends it. */
function keepPlaced(id: string, frame: HTMLElement, onError: (text: string | null) => void) {
  const isCovered = () => document.querySelector(COVERS) !== null;
  const hide = () => void engine.hideHostPage().catch(() => {});
  let covered = isCovered();
  let scheduled: number | undefined;
  let open = true;

  function place() {
    scheduled = undefined;
    if (covered) return hide();
    const { x, y, width, height } = frame.getBoundingClientRect();
    engine.showHostPage(id, { x, y, width, height }).then(
      () => open && onError(null),
      (error) => {
        if (!open) return;
        // Left where it was, the page would lie over the sentence.
        hide();
        onError(sentenceOf(error));
      },
    );
  }
  function schedule() {
    scheduled ??= requestAnimationFrame(place);
  }

  const sizes = new ResizeObserver(schedule);
  const overlays = new MutationObserver(() => {
    if (covered === isCovered()) return;
    covered = !covered;
    schedule();
  });
  sizes.observe(frame);
  overlays.observe(document, { childList: true, subtree: true });
  addEventListener('resize', schedule);
  schedule();

  return () => {
    open = false;
    if (scheduled !== undefined) cancelAnimationFrame(scheduled);
    sizes.disconnect();
    overlays.disconnect();
    removeEventListener('resize', schedule);
    hide();
  };
}
