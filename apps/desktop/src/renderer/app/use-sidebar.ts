import { type PointerEvent, useRef, useState } from 'react';
import { DOUBLE_CLICK_MS } from '../lib/double-click.ts';
import { readLocal, writeLocal } from '../lib/local-storage.ts';

const SIDEBAR_KEY = 'kestrova.sidebar';
const SIDEBAR_PIN_KEY = 'kestrova.sidebar.pinned';

export interface SidebarForm {
  /** It stays open when a person presses elsewhere. */
  pinned: boolean;
  /** It is a narrow rail of glyphs. */
  collapsed: boolean;
  pin(pinned: boolean): void;
  expand(): void;
  fold(): void;
  /** A press on the page takes back the room of a sidebar that is not pinned. */
  makeRoom(press: PointerEvent): void;
  /** Nothing moves while a press lasts. */
  holdStill(): void;
}

export function useSidebar(): SidebarForm {
  const [pinned, setPinned] = useState(() => readLocal(SIDEBAR_PIN_KEY) === '1');
  const [collapsed, setCollapsed] = useState(
    () => !pinned && readLocal(SIDEBAR_KEY) === 'collapsed',
  );

  const folding = useRef<ReturnType<typeof setTimeout>>(undefined);
  const holdStill = () => clearTimeout(folding.current);

  function collapse(on: boolean) {
    holdStill();
    setCollapsed(on);
    writeLocal(SIDEBAR_KEY, on ? 'collapsed' : 'expanded');
  }

  return {
    pinned,
    collapsed,
    pin(on) {
      setPinned(on);
      writeLocal(SIDEBAR_PIN_KEY, on ? '1' : '0');
      if (on) collapse(false);
    },
    expand: () => collapse(false),
    fold: () => collapse(true),
    makeRoom({ target }) {
      if (pinned || collapsed) return;
      // The second click of a double click has to find the tile where the first one did.
      if (target instanceof Element && target.closest('.tile')) {
        folding.current = setTimeout(() => collapse(true), DOUBLE_CLICK_MS);
      } else {
        collapse(true);
      }
    },
    holdStill,
  };
}
