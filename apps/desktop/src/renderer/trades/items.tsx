import { type CSSProperties, useCallback, useMemo, useRef, useState } from 'react';
import type { NamedTradeDetail } from '#shared/answers/named.ts';
import { compareNames } from '#shared/items/names.ts';
import { Icon } from '../kit/icon.tsx';
import { ItemTile, TileBadge } from '../kit/items/tile.tsx';
import { TileWear, WearRange } from '../kit/items/wear.tsx';
import { VenueMark } from '../kit/logos.tsx';
import { Badge, Caption } from '../kit/marks.tsx';
import { PagedGrid } from '../kit/paged/grid.tsx';
import { GroupBlock } from '../kit/paged/group.tsx';
import type { PageLoader } from '../kit/paged/reader.ts';
import { RowSpace, useRowWindow } from '../kit/paged/row-space.tsx';
import { PagedRows } from '../kit/paged/rows.tsx';
import { useTabIndex } from '../kit/paged/walk.tsx';
import { Empty, SectionTitle } from '../kit/panels.tsx';
import { invoke } from '../lib/engine.ts';
import { plural } from '../lib/words/text.ts';
import { GoneBadge } from './item-inspector.tsx';
import {
  emptySideText,
  itemKey,
  SIDE_ICON,
  sideHeading,
  type TradeItem,
  type TradeSide,
  tradeQuantity,
} from './words.ts';

const GROUPS_HEIGHT = 560;
const COPIES_HEIGHT = 220;

export type ItemView = 'tiles' | 'grouped';

type ItemGroup = NamedTradeDetail['groups'][number];

interface ItemsProps {
  entry: NamedTradeDetail;
  /** The item that is open in the inspector. */
  subject: TradeItem | null;
  onSubject: (item: TradeItem | null) => void;
  revision: number;
}

interface SideProps extends ItemsProps {
  side: TradeSide;
}

/** What the account gives, then what it receives. */
export function TradeItems({
  view,
  peer,
  ...props
}: ItemsProps & { view: ItemView; peer: string | null }) {
  const { entry } = props;
  if (tradeQuantity(entry) === 0) {
    return <Empty icon="package" title="No items recorded for this trade" />;
  }
  const Side = view === 'tiles' ? SideTiles : SideGroups;
  return (['GIVE', 'RECEIVE'] as const).map((side) => {
    const quantity = side === 'GIVE' ? entry.giveQuantity : entry.receiveQuantity;
    return (
      <section key={side} className="trade-side">
        <SectionTitle icon={SIDE_ICON[side]}>
          {sideHeading(side, entry)} · {quantity === 0 ? 'nothing' : plural(quantity, 'item')}
        </SectionTitle>
        {quantity === 0 ? (
          <Caption icon="minus">{emptySideText(side, entry, peer)}</Caption>
        ) : (
          <Side {...props} side={side} />
        )}
      </section>
    );
  });
}

function useSideLoad({ entry, side }: SideProps, groupKey?: string): PageLoader<TradeItem> {
  const { accountId, canonicalKey: entryKey } = entry;
  return useCallback(
    (cursor?: string) =>
      invoke({
        type: 'trades.items',
        accountId,
        entryKey,
        side,
        ...(groupKey && { groupKey }),
        ...(cursor && { cursor }),
      }),
    [accountId, entryKey, side, groupKey],
  );
}

/** How a list of items opens and closes the inspector. */
function inspecting({ subject, onSubject }: SideProps) {
  const isSubject = (item: TradeItem) => subject !== null && itemKey(item) === itemKey(subject);
  return {
    isSubject,
    toggle: (item: TradeItem) => onSubject(isSubject(item) ? null : item),
    /** The inspector tells where the item is now, so it follows each new read of it. */
    follow(items: readonly TradeItem[]) {
      // The lines of an offer give way to those of its trade, which have keys of their own.
      const current =
        items.find(isSubject) ??
        items.find(({ side, assetId }) => side === subject?.side && assetId === subject.assetId);
      if (current) onSubject(current);
    },
  };
}

function SideTiles(props: SideProps) {
  const { isSubject, toggle, follow } = inspecting(props);
  return (
    <PagedGrid
      fit
      label={sideHeading(props.side, props.entry)}
      noun="items"
      load={useSideLoad(props)}
      revision={props.revision}
      rowKey={itemKey}
      onRows={follow}
      emptyTitle="No items on this side"
      render={(item) => (
        <ItemTile
          name={item.name}
          imageUrl={item.imageUrl}
          rarity={item.rarity}
          unresolved={item.unresolved}
          selected={isSubject(item)}
          focused={isSubject(item)}
          badges={<TileMarks item={item} />}
          sub={
            item.quantity > 1 ? (
              `× ${item.quantity.toLocaleString()}`
            ) : (
              <TileWear paintWear={item.paintWear} />
            )
          }
          onActivate={() => toggle(item)}
          onDismiss={() => props.onSubject(null)}
        />
      )}
    />
  );
}

function TileMarks({ item }: { item: TradeItem }) {
  const csfloat = 'Part of a CSFloat trade';
  return (
    <>
      {item.missing === 1 && (
        <TileBadge
          corner="lock"
          title="Steam said this item was no longer in the giver's inventory"
        >
          <Icon name="alert-circle" size={12} />
        </TileBadge>
      )}
      {item.csfloatTradeId && (
        <TileBadge corner="where" title={csfloat}>
          <VenueMark venue="csfloat" size={12} title={csfloat} />
        </TileBadge>
      )}
    </>
  );
}

const groupKeyOf = ({ groupKey }: ItemGroup) => groupKey;

function SideGroups(props: SideProps) {
  const { entry, side, subject } = props;
  const [openKey, setOpenKey] = useState<string>();
  const viewport = useRef<HTMLDivElement>(null);
  const rows = useMemo(
    () =>
      entry.groups
        .filter((group) => group.side === side)
        .sort((left, right) => compareNames(left.name, right.name)),
    [entry.groups, side],
  );
  const list = useRowWindow(viewport, {
    rows,
    rowKey: groupKeyOf,
    expandedKey: openKey,
    beginning: 0,
  });
  return (
    <>
      <div className="list">
        <div
          ref={viewport}
          className="scroll"
          style={{ '--wanted': `${Math.min(GROUPS_HEIGHT, list.space)}px` } as CSSProperties}
          data-fit
          onScroll={list.sight.onScroll}
        >
          <RowSpace
            list={list}
            render={(group) => (
              <GroupBlock
                name={group.name}
                imageUrl={group.imageUrl}
                rarity={group.rarity}
                unresolved={group.unresolved}
                open={group.groupKey === openKey}
                selected={subject?.side === side && subject.groupKey === group.groupKey}
                meta={<GroupMeta group={group} />}
                counts={
                  <span className="counts" title="Items in this group">
                    <Icon name="layers" size={13} /> {group.quantity.toLocaleString()}
                  </span>
                }
                onToggle={() => setOpenKey(group.groupKey === openKey ? undefined : group.groupKey)}
              >
                <GroupItems {...props} groupKey={group.groupKey} />
              </GroupBlock>
            )}
          />
        </div>
      </div>
      {entry.groupsTruncated && (
        <Caption icon="info">
          This trade holds more kinds of item than one list shows. Tiles lists every one.
        </Caption>
      )}
    </>
  );
}

function GroupMeta({ group }: { group: ItemGroup }) {
  const { quantity, minWear, maxWear, rarity, collection, missing } = group;
  return (
    <div className="row-meta">
      <span>{plural(quantity, 'item')}</span>
      {minWear !== null && (
        <span>
          <WearRange min={minWear} max={maxWear ?? minWear} />
        </span>
      )}
      {rarity && <span>{rarity.name}</span>}
      {collection && <span>{collection.name}</span>}
      {missing === 1 && (
        <span className="stage" data-tone="warn">
          no longer with the giver
        </span>
      )}
    </div>
  );
}

function GroupItems({ groupKey, ...props }: SideProps & { groupKey: string }) {
  const { isSubject, toggle, follow } = inspecting(props);
  return (
    <PagedRows
      infinite
      nested
      viewportCap={COPIES_HEIGHT}
      load={useSideLoad(props, groupKey)}
      revision={props.revision}
      rowKey={itemKey}
      onRows={follow}
      emptyTitle="No copies recorded"
      render={(item) => (
        <CopyRow item={item} isSubject={isSubject(item)} onPress={() => toggle(item)} />
      )}
    />
  );
}

function CopyRow(props: { item: TradeItem; isSubject: boolean; onPress: () => void }) {
  const { item, isSubject, onPress } = props;
  return (
    <div
      className="row traded-copy"
      data-selected={isSubject || undefined}
      data-focused={isSubject || undefined}
    >
      <span className="row-name">
        <span className="cut">
          {item.name}
          {item.quantity > 1 && ` × ${item.quantity.toLocaleString()}`}
        </span>
      </span>
      <span className="facts">
        {item.paintWear !== null && <WearRange min={item.paintWear} />}
        {item.paintSeed !== null && <span>pattern {item.paintSeed}</span>}
        {item.missing === 1 && <GoneBadge />}
        {item.csfloatTradeId && (
          <Badge tone="quiet">
            <VenueMark venue="csfloat" size={11} decorative /> CSFloat
          </Badge>
        )}
      </span>
      <button
        type="button"
        className="row-press"
        tabIndex={useTabIndex()}
        aria-label={`Inspect ${item.name}`}
        aria-pressed={isSubject}
        onClick={onPress}
      />
    </div>
  );
}
