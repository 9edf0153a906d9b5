import { useState } from 'react';
import { Empty, Panel, PanelHeader } from '../kit/panels.tsx';
import type { SearchChip } from '../search/chip.ts';
import { recentItems } from '../search/recent-items.ts';
import { CollectionTiles, useCollections } from './browse/collections.tsx';
import { SkinTile } from './browse/skin-tile.tsx';
import { TileWalk } from './browse/tile-walk.tsx';
import { CatalogueUnread } from './browse/unread.tsx';

interface ItemsLandingProps {
  onOpen: (marketHashName: string) => void;
  onBrowse: (chips: SearchChip[]) => void;
}

/** What the section shows before anything is asked of it. */
export function ItemsLanding({ onOpen, onBrowse }: ItemsLandingProps) {
  const [recent] = useState(recentItems);
  const { collections, failed, retry } = useCollections();
  if (!failed && recent.length === 0 && collections?.length === 0) {
    return (
      <Panel>
        <Empty icon="search" title="Find an item" />
      </Panel>
    );
  }
  return (
    <>
      {recent.length > 0 && (
        <Panel>
          <PanelHeader title="Recent" />
          <TileWalk className="skin-tiles">
            {recent.map((item) => (
              <SkinTile key={item.name} {...item} onOpen={() => onOpen(item.name)} />
            ))}
          </TileWalk>
        </Panel>
      )}
      {failed && (
        <Panel>
          <CatalogueUnread onRetry={retry} />
        </Panel>
      )}
      {collections && <CollectionTiles collections={collections} onBrowse={onBrowse} />}
    </>
  );
}
