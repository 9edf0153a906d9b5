import { useCallback, useEffect, useState } from 'react';
import type { CollectionTile } from '#shared/answers/catalogue.ts';
import { useTabIndex } from '../../kit/paged/walk.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { engine, onChange } from '../../lib/engine.ts';
import { createStore, useStore } from '../../lib/store.ts';
import type { SearchChip } from '../../search/chip.ts';
import { chipOf, collectionLabel, collectionSections, describeCollection } from './names.ts';
import { TileWalk } from './tile-walk.tsx';

const EMBLEM_ASPECT = 256 / 198;

/** Outlives the page, so that a later visit has something to show at once. */
const lastRead = createStore<readonly CollectionTile[] | null>(null);

interface Collections {
  /** None until they are known. */
  collections: readonly CollectionTile[] | null;
  /** There is nothing to show, because the last read has failed. */
  failed: boolean;
  retry: () => void;
}

/** A catalogue that is still on its way has no collections, so each of its notices is followed. */
export function useCollections(): Collections {
  const collections = useStore(lastRead);
  const [failed, setFailed] = useState(false);
  const retry = useCallback(() => {
    setFailed(false);
    engine.catalogueCollections().then(lastRead.publish, () => setFailed(true));
  }, []);
  useEffect(() => {
    retry();
    return onChange(['catalogue'], retry);
  }, [retry]);
  return { collections, failed: failed && !collections?.length, retry };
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
      <TileWalk className="collection-tiles">
        {section.collections.map((collection) => (
          <Collection
            key={collection.id}
            collection={collection}
            onOpen={() => onBrowse(chipOf(collection))}
          />
        ))}
      </TileWalk>
    </Panel>
  ));
}

function Collection(props: { collection: CollectionTile; onOpen: () => void }) {
  const { collection, onOpen } = props;
  return (
    <button
      type="button"
      className="collection-tile"
      tabIndex={useTabIndex()}
      aria-label={collection.name}
      title={describeCollection(collection)}
      onClick={onOpen}
    >
      <CollectionEmblem collection={collection} height={50} />
      <span className="name">{collectionLabel(collection.name)}</span>
    </button>
  );
}
