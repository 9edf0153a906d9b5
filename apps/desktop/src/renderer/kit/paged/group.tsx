import type { CSSProperties, ReactNode } from 'react';
import { UNRESOLVED_REASON } from '../../lib/words/states.ts';
import { Icon } from '../icon.tsx';
import { ItemName } from '../items/name.tsx';
import { Thumbnail } from '../thumbnail.tsx';
import { useTabIndex } from './walk.tsx';

interface GroupBlockProps {
  name: string;
  imageUrl: string | null;
  rarity?: { colour: string; name: string } | null;
  /** Why the catalogue could not name the group. */
  unresolved?: string | null;
  open: boolean;
  selected?: boolean;
  meta?: ReactNode;
  counts?: ReactNode;
  actions?: ReactNode;
  onToggle: () => void;
  /** The member rows, drawn while the group is open. */
  children?: ReactNode;
}

/** The row of a group in a list, and below it what it holds. */
export function GroupBlock({
  name,
  imageUrl,
  rarity,
  unresolved,
  open,
  selected = false,
  meta,
  counts,
  actions,
  onToggle,
  children,
}: GroupBlockProps) {
  const tabIndex = useTabIndex();
  return (
    <>
      {/* biome-ignore lint/a11y: the keyboard has the button that covers the row */}
      <div
        className="row group-row"
        data-open={open || undefined}
        data-selected={selected || undefined}
        // What has a hover text lies above that button, and a press on it means the row too.
        onClick={({ target }) => (target as Element).closest('button') || onToggle()}
      >
        <Thumbnail url={imageUrl} name={name} />
        <button
          type="button"
          className="row-press"
          tabIndex={tabIndex}
          aria-expanded={open}
          aria-label={`Expand ${name}`}
          onClick={onToggle}
        />
        <div>
          <div className="row-name">
            {rarity && (
              <i
                className="rarity"
                style={{ '--rarity': rarity.colour } as CSSProperties}
                title={rarity.name}
              />
            )}
            <ItemName name={name} withWear />
            {unresolved && (
              <span className="caption">{UNRESOLVED_REASON[unresolved] ?? unresolved}</span>
            )}
          </div>
          {meta}
        </div>
        {actions}
        {counts}
        <Icon name="chevron-right" size={14} />
      </div>
      {open && <div className="group-stack">{children}</div>}
    </>
  );
}
