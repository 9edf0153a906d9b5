import type { CSSProperties } from 'react';
import type { ItemVariantsAnswer } from '#shared/answers/market-data.ts';
import { useMakerServices } from '../../accounts/member/status.ts';
import { Skeleton } from '../../kit/marks.tsx';
import { Panel } from '../../kit/panels.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { Segmented } from '../../kit/toggles.tsx';
import type { StagedUnit } from '../../markets/workspace/staged-units.ts';
import { CollectionSkins } from '../browse/skins.tsx';
import { useOpenSkin } from '../market-name.ts';
import { useBookChanges } from './book-changes.ts';
import { BookPanel } from './book-panel.tsx';
import { CurvePanel } from './curve-panel.tsx';
import { PriceHistoryPanel } from './history-panel.tsx';
import { holdingLine, NOT_HELD } from './holding-line.ts';
import { Quote } from './quote.tsx';
import { answerOf, type PageState, useItemReads } from './reads.ts';

const PICTURE = 76;

interface ItemDetailProps {
  name: string;
  accountIds: readonly string[];
  onOpen: (marketHashName: string) => void;
  staged: readonly StagedUnit[];
}

/** The page of one market name. It is made anew for the next, so that no read carries over. */
export function ItemDetail({ name, accountIds, onOpen, staged }: ItemDetailProps) {
  const { page, history, variants } = useItemReads(name, accountIds);
  const changes = useBookChanges(answerOf(page)?.book ?? null);
  const openSkin = useOpenSkin(accountIds, onOpen);
  const hasMaker = useMakerServices();
  return (
    <>
      <Panel className="item-head">
        {variants ? (
          <Thumbnail url={variants.imageUrl} name="" size={PICTURE} />
        ) : (
          <Skeleton width={PICTURE} height={PICTURE} />
        )}
        <div className="about">
          <h2>{name}</h2>
          <div className="kind">
            {variants ? <Kind item={variants} /> : <Skeleton width={140} height={12} />}
            <Holdings page={page} />
          </div>
          {variants && <Switches name={name} item={variants} onOpen={onOpen} />}
        </div>
        <Quote page={page} changes={changes} />
      </Panel>
      <div className="item-market">
        <PriceHistoryPanel history={history} page={page} />
        <BookPanel page={page} changes={changes} />
      </div>
      {hasMaker && <CurvePanel name={name} variants={variants} staged={staged} />}
      {variants?.collection && (
        <CollectionSkins
          collection={variants.collection}
          skin={variants.skin}
          onOpen={(skin) => openSkin(skin.name)}
        />
      )}
    </>
  );
}

function Kind({ item: { rarity, category, known } }: { item: ItemVariantsAnswer }) {
  return (
    <>
      {rarity && (
        <span className="rarity-name" style={{ '--rarity': rarity.colour } as CSSProperties}>
          {rarity.name}
        </span>
      )}
      {category && <span>{category}</span>}
      {!known && <span>Not in the catalogue yet</span>}
    </>
  );
}

function Holdings({ page }: { page: PageState }) {
  if (page.state === 'loading') return <Skeleton width={60} height={12} />;
  const line = page.state === 'ready' ? holdingLine(page.value) : 'Holdings could not be read';
  return <span className={line === NOT_HELD ? 'held quiet' : 'held'}>{line}</span>;
}

interface SwitchesProps extends Pick<ItemDetailProps, 'name' | 'onOpen'> {
  item: ItemVariantsAnswer;
}

function Switches({ name, item: { variants, qualities }, onOpen }: SwitchesProps) {
  if (variants.length <= 1 && qualities.length <= 1) return null;
  const choose = (chosen: string) => chosen !== name && onOpen(chosen);
  return (
    <div className="switches">
      {variants.length > 1 && (
        <Segmented
          label="Wear"
          value={name}
          options={variants.map((variant) => ({
            id: variant.name,
            label: variant.tier ?? variant.name,
            count: variant.held ?? undefined,
          }))}
          onChange={choose}
        />
      )}
      {qualities.length > 1 && (
        <Segmented
          label="Quality"
          value={qualities.find(({ current }) => current)?.name ?? ''}
          options={qualities.map((quality) => ({ id: quality.name, label: quality.label }))}
          onChange={choose}
        />
      )}
    </div>
  );
}
