import type { CSSProperties, KeyboardEvent, MouseEvent, ReactNode, SyntheticEvent } from 'react';
import type { Accessory } from '#shared/answers/accessories.ts';
import type { LockKind } from '#shared/item-locks.ts';
import { Avatar } from '../avatar.tsx';
import { Icon } from '../icon.tsx';
import { Badge } from '../marks.tsx';
import { useTabIndex } from '../paged/walk.tsx';
import { Thumbnail } from '../thumbnail.tsx';
import { CompactAccessories } from './accessories.tsx';
import { ItemName } from './name.tsx';

interface ItemTileProps {
  name: string;
  imageUrl: string | null;
  rarity: { colour: string; name: string } | null;
  selected?: boolean;
  focused: boolean;
  /** An open command names the item. */
  busy?: boolean;
  /** Why the catalogue could not name the item. */
  unresolved?: string | null;
  accessories?: readonly Accessory[] | null;
  badges?: ReactNode;
  sub?: ReactNode;
  footer?: ReactNode;
  /** Control and shift come with the event, for views that select several tiles. */
  onActivate: (event: MouseEvent | KeyboardEvent) => void;
  onCheck?: (event: MouseEvent) => void;
  onOpen?: () => void;
  onDismiss?: () => void;
  onDetail?: () => void;
}

/** One item of a grid, drawn the same wherever items stand in one. */
export function ItemTile({
  name,
  imageUrl,
  rarity,
  selected = false,
  focused,
  busy = false,
  unresolved,
  accessories,
  badges,
  sub,
  footer,
  onActivate,
  onCheck,
  onOpen,
  onDismiss,
  onDetail,
}: ItemTileProps) {
  const tabIndex = useTabIndex();
  function pressKey(event: KeyboardEvent) {
    // Keys of a control inside the tile are its own.
    if (event.target !== event.currentTarget) return;
    if (event.key === 'Escape') return onDismiss?.();
    if (event.key !== ' ' && event.key !== 'Enter') return;
    event.preventDefault();
    if (event.key !== 'Enter' || !onOpen) return onActivate(event);
    // As the second press of the pointer does.
    if (focused && onDetail) return onDetail();
    onOpen();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a tile is a cell of a grid that is no table.
    <div
      className="tile"
      role="gridcell"
      aria-selected={selected}
      tabIndex={tabIndex}
      data-focused={focused || undefined}
      data-busy={busy || undefined}
      data-unresolved={unresolved ?? undefined}
      data-checkable={onCheck !== undefined || undefined}
      data-applied={accessories?.length ? true : undefined}
      onClick={onActivate}
      onDoubleClick={onDetail}
      onKeyDown={pressKey}
    >
      <div className="well">
        <Thumbnail url={imageUrl} name={name} size={88} />
        <CompactAccessories accessories={accessories} />
        {busy && !footer && <TileBusy />}
        {badges}
      </div>
      <div
        className="strip"
        style={rarity ? ({ '--rarity': rarity.colour } as CSSProperties) : undefined}
        title={rarity?.name}
      />
      <div className="body">
        <div className="name">
          <ItemName name={name} />
        </div>
        <div className="sub">{sub}</div>
        {footer && <div className="foot">{footer}</div>}
      </div>
      {onCheck && (
        <button
          type="button"
          className="check"
          tabIndex={-1}
          aria-pressed={selected}
          aria-label={
            selected ? `Remove ${name} from the selection` : `Add ${name} to the selection`
          }
          onClick={(event) => {
            stopTilePress(event);
            onCheck(event);
          }}
          onDoubleClick={stopTilePress}
        >
          {selected && <Icon name="check" size={12} strokeWidth={3} />}
        </button>
      )}
    </div>
  );
}

/** For controls inside a tile, whose presses are not meant for it. */
export function stopTilePress(event: SyntheticEvent): void {
  event.stopPropagation();
}

interface TileBadgeProps {
  corner: 'lock' | 'where' | 'account';
  title: string;
  /** Why the item cannot leave: trade protection, or the market's own hold. */
  lock?: LockKind;
  size?: 'lg';
  /** Unframed, at the bottom left. */
  shape?: 'tag';
  children: ReactNode;
}

export function TileBadge({ corner, title, lock, size, shape, children }: TileBadgeProps) {
  return (
    <span
      className="tile-badge"
      data-corner={corner}
      data-lock={lock}
      data-size={size}
      data-shape={shape}
      title={title}
    >
      {children}
    </span>
  );
}

interface TileAccountBadgeProps {
  name: string;
  photo?: string | null;
  size?: 'lg';
}

export function TileAccountBadge({ name, photo, size }: TileAccountBadgeProps) {
  return (
    <TileBadge corner="account" title={name} size={size}>
      <Avatar name={name} photo={photo} size={size === 'lg' ? 24 : 16} />
    </TileBadge>
  );
}

export function TileBusy() {
  return (
    <span className="tile-busy" title="An open command names this item">
      <Badge tone="accent">Busy</Badge>
    </span>
  );
}
