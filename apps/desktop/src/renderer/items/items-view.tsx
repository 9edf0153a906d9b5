import { useEffect, useLayoutEffect, useRef } from 'react';
import { Button } from '../kit/button.tsx';
import { useLatest } from '../lib/latest.ts';
import type { StagedUnit } from '../markets/workspace/staged-units.ts';
import type { SearchChip } from '../search/chip.ts';
import { ItemBrowse } from './browse/skins.tsx';
import { browseKey } from './browse/use-skin-pages.ts';
import { ItemsLanding } from './landing.tsx';
import { useOpenSkin } from './market-name.ts';
import { ItemDetail } from './page/detail.tsx';
import { ItemSearch } from './search.tsx';

const NO_CHIPS: readonly SearchChip[] = [];

export interface BackTarget {
  label: string;
  onBack: () => void;
}

interface ItemsViewProps {
  /** The market name that is open. */
  name: string | null;
  chips: readonly SearchChip[];
  accountIds: readonly string[];
  onOpen: (marketHashName: string) => void;
  /** Closes the open item. */
  onBrowse: (chips: readonly SearchChip[]) => void;
  /** To the section that the item was opened from. */
  back: BackTarget | null;
  staged: readonly StagedUnit[];
}

export function ItemsView(props: ItemsViewProps) {
  const { name, chips, accountIds, onOpen, onBrowse, staged } = props;
  const browsed = browseKey(chips);
  const place = useGridPlace(name, browsed);
  const openSkin = useOpenSkin(accountIds, onOpen);
  const isOpen = name !== null;
  const hasGrid = chips.length > 0;
  const back = props.back ?? (isOpen ? backToGrid(chips, onBrowse) : null);
  useEscape(back);

  function browse(next: readonly SearchChip[]): void {
    place.forget();
    onBrowse(next);
  }

  return (
    <>
      <div className="items-bar">
        {back && (
          <Button size="sm" variant="ghost" icon="chevron-left" onClick={back.onBack}>
            <span className="cut">Back to {back.label}</span>
          </Button>
        )}
        <ItemSearch
          page={name ?? browsed}
          accountIds={accountIds}
          chips={isOpen ? NO_CHIPS : chips}
          onChips={browse}
          onPick={(picked) => {
            if (!isOpen && hasGrid) place.remember(null);
            onOpen(picked);
          }}
        />
      </div>
      <div ref={place.scroller} className="items-page scroll" tabIndex={-1} data-focus-home>
        {hasGrid && (
          <ItemBrowse
            chips={chips}
            hidden={isOpen}
            onOpen={(skin) => {
              place.remember(skin.name);
              openSkin(skin.name);
            }}
          />
        )}
        {isOpen ? (
          <ItemDetail
            key={name}
            name={name}
            accountIds={accountIds}
            onOpen={onOpen}
            staged={staged}
          />
        ) : (
          !hasGrid && <ItemsLanding onOpen={onOpen} onBrowse={browse} />
        )}
      </div>
    </>
  );
}

function backToGrid(
  chips: readonly SearchChip[],
  onBrowse: ItemsViewProps['onBrowse'],
): BackTarget | null {
  const [first] = chips;
  if (!first) return null;
  return { label: chips.length === 1 ? first.text : 'results', onBack: () => onBrowse([...chips]) };
}

/** Whatever is shown next begins at its top, except the grid that an item was opened from. */
function useGridPlace(name: string | null, chipsKey: string) {
  const scroller = useRef<HTMLDivElement>(null);
  const left = useRef<{ top: number; skin: string | null } | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other chips are another page.
  useLayoutEffect(() => {
    const page = scroller.current;
    if (!page) return;
    const place = name === null ? left.current : null;
    page.scrollTo({ top: place?.top ?? 0 });
    if (place) left.current = null;
    const tiles = page.querySelectorAll<HTMLElement>('[data-skin]');
    const tile = place && [...tiles].find(({ dataset }) => dataset.skin === place.skin);
    const { activeElement, body } = document;
    // What was pressed is gone or hidden by now. The keyboard goes on from here, not from the window's top.
    const isLost = activeElement === body || page.contains(activeElement);
    (tile ?? (isLost ? page : null))?.focus({ preventScroll: true });
  }, [name, chipsKey]);
  return {
    scroller,
    remember(skin: string | null) {
      left.current = { top: scroller.current?.scrollTop ?? 0, skin };
    },
    forget() {
      left.current = null;
    },
  };
}

function takesText(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || target.matches('input, textarea, select'))
  );
}

/** Escape leads back, unless something nearer to the person has a use for it. */
function useEscape(back: BackTarget | null): void {
  const onKeyDown = useLatest((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || takesText(event.target)) return;
    if (!document.querySelector('[aria-modal="true"]')) back?.onBack();
  });
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [onKeyDown]);
}
