import { useEffect, useState } from 'react';
import type { CollectionTile } from '#shared/answers/catalogue.ts';
import type { SearchChip } from '../../inventory/search/chip.ts';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { engine } from '../../lib/engine.ts';
import { createStore, useStore } from '../../lib/store.ts';
import { chipOf, collectionLabel, collectionSections, describeCollection } from './names.ts';

const EMBLEM_ASPECT = 256 / 198;

/** Outlives the page, so that a later visit has something to show at once. */
const lastRead = createStore<readonly CollectionTile[] | null>(null);

/** None until they are known. */
export function useCollections(): readonly CollectionTile[] | null {
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    engine.catalogueCollections().then(lastRead.publish, () => setFailed(true));
  }, []);
  return useStore(lastRead) ?? (failed ? [] : null);
}

export function CollectionEmblem(props: {
  collection: { imageUrl: string | null };
  height: number;
}) {
  const { collection, height } = props;
  return (
    <span className="emblem" style={{ height, width: Math.round(height * EMBLEM_ASPECT) }}>
      <Thumbnail url={collection.imageUrl} name="" fill />
    </span>
  );
}

interface CollectionTilesProps {
  collections: readonly CollectionTile[];
  onBrowse: (chips: SearchChip[]) => void;
}

export function CollectionTiles({ collections, onBrowse }: CollectionTilesProps) {
  return collectionSections(collections).map((section) => (
    <Panel key={section.id}>
      <PanelHeader title={section.title} />
      <div className="collection-tiles">
        {section.collections.map((collection) => (
          <button
            key={collection.id}
            type="button"
            className="collection-tile"
            aria-label={collection.name}
            title={describeCollection(collection)}
            onClick={() => onBrowse(chipOf(collection))}
          >
            <CollectionEmblem collection={collection} height={50} />
            <span className="name">{collectionLabel(collection.name)}</span>
          </button>
        ))}
      </div>
    </Panel>
  ));
}
