import type { CSSProperties } from 'react';
import type { Rarity } from '#shared/answers/catalogue.ts';
import { Skeleton } from '../../kit/marks.tsx';
import { useTabIndex } from '../../kit/paged/walk.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { withoutWear } from '../../lib/words/items.ts';
import { skinParts } from './names.ts';

const PICTURE = 56;

interface SkinTileProps {
  name: string;
  imageUrl: string | null;
  rarity?: Rarity | null;
  onOpen: () => void;
}

export function SkinTile({ name, imageUrl, rarity, onOpen }: SkinTileProps) {
  const skin = withoutWear(name);
  const { lead, title } = skinParts(name);
  return (
    <button
      type="button"
      className="skin-tile"
      tabIndex={useTabIndex()}
      style={rarity ? ({ '--rarity': rarity.colour } as CSSProperties) : undefined}
      aria-label={skin}
      data-skin={skin}
      title={rarity ? `${skin} · ${rarity.name}` : skin}
      onClick={onOpen}
    >
      <Thumbnail url={imageUrl} name="" size={PICTURE} />
      <span className="words">
        {lead && <span className="hint cut">{lead}</span>}
        <span className="name">{title}</span>
      </span>
    </button>
  );
}

export function TilePlaceholder() {
  return (
    <div className="skin-tile" aria-hidden="true">
      <Skeleton width={PICTURE} height={PICTURE} />
      <span className="words">
        <Skeleton width="45%" height={10} />
        <Skeleton width="75%" height={12} />
      </span>
    </div>
  );
}
