import type { ItemVariants, SkinTile as Skin } from '#shared/answers/catalogue.ts';
import { Empty, PanelHeader } from '../../kit/panels.tsx';
import { plural } from '../../lib/words/text.ts';
import type { SearchChip } from '../../search/chip.ts';
import { CollectionEmblem } from './collections.tsx';
import { chipOf } from './names.ts';
import { SkinTile, TilePlaceholder } from './skin-tile.tsx';
import { TileWalk } from './tile-walk.tsx';
import { CatalogueUnread, TryAgain } from './unread.tsx';
import { type SkinPages, useSkinPages } from './use-skin-pages.ts';

const PLACEHOLDERS = Array.from({ length: 12 }, (_, index) => index);

type OpenSkin = (skin: Skin) => void;

interface ItemBrowseProps {
  chips: readonly SearchChip[];
  /** An item is open over it; it keeps its pages for the way back. */
  hidden: boolean;
  onOpen: OpenSkin;
}

/** The skins that the chips name. */
export function ItemBrowse({ chips, hidden, onOpen }: ItemBrowseProps) {
  const pages = useSkinPages(chips, hidden);
  return (
    <section ref={pages.panelRef} className="panel item-browse" hidden={hidden}>
      <Results pages={pages} onOpen={onOpen} />
    </section>
  );
}

function Results({ pages, onOpen }: { pages: SkinPages; onOpen: OpenSkin }) {
  const { shown, failed, slow } = pages;
  // That earlier chips matched nothing says nothing of these.
  if (failed && !shown?.total) return <CatalogueUnread onRetry={pages.retry} />;
  if (!shown) {
    return (
      <div className="skin-tiles">
        {slow && PLACEHOLDERS.map((index) => <TilePlaceholder key={index} />)}
      </div>
    );
  }
  if (shown.total === 0) return <Empty icon="search" title="No items match" />;
  return (
    <>
      <div className="hint">{plural(shown.total, 'item')}</div>
      <Tiles pages={pages} skins={shown.skins} onOpen={onOpen} />
    </>
  );
}

interface CollectionSkinsProps {
  collection: NonNullable<ItemVariants['collection']>;
  /** The skin of the open item. */
  skin: string;
  onOpen: OpenSkin;
}

/** The rest of an open item's collection. */
export function CollectionSkins({ collection, skin, onOpen }: CollectionSkinsProps) {
  const pages = useSkinPages(chipOf(collection), false);
  if (!pages.shown || pages.total === null) return null;
  const others = pages.shown.skins.filter(({ name }) => name !== skin);
  if (others.length === 0 && pages.shown.next === null) return null;
  return (
    <section ref={pages.panelRef} className="panel">
      <PanelHeader
        title={`Other items in ${collection.name}`}
        mark={collection.imageUrl && <CollectionEmblem collection={collection} height={24} />}
      />
      <Tiles pages={pages} skins={others} onOpen={onOpen} />
    </section>
  );
}

function Tiles(props: { pages: SkinPages; skins: readonly Skin[]; onOpen: OpenSkin }) {
  const { pages, skins, onOpen } = props;
  return (
    <>
      {/* Another first tile is another list, which is walked from its start. */}
      <TileWalk key={skins[0]?.name} className="skin-tiles">
        {skins.map((skin) => (
          <SkinTile key={skin.name} {...skin} onOpen={() => onOpen(skin)} />
        ))}
      </TileWalk>
      {pages.failed && (
        <div className="skins-retry">
          <TryAgain onRetry={pages.retry} />
        </div>
      )}
      <div ref={pages.endRef} />
    </>
  );
}
