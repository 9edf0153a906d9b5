import { useLayoutEffect, useRef, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { type AccountCard, ownerName } from '../../accounts/account-card.ts';
import { IconButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { bringIntoSight } from '../../kit/into-sight.ts';
import { InspectorAccessories } from '../../kit/items/accessories.tsx';
import { ItemName } from '../../kit/items/name.tsx';
import { Caption } from '../../kit/marks.tsx';
import { RowSpace, useRowWindow } from '../../kit/paged/row-space.tsx';
import { useTabIndex } from '../../kit/paged/walk.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { formatFloat, wearTier } from '../../lib/words/items.ts';
import { LOCATION } from '../../lib/words/states.ts';
import { itemIsBusy } from '../../lib/words/work.ts';
import type { StagedHolding } from '../../markets/workspace/entry.ts';
import { type HoldingRow, listedVenues, lockOf } from '../holding.ts';
import { ListingMarks } from '../listing-marks.tsx';
import { selectionKey } from '../selection.ts';
import { ItemMoreDetails } from './facts.tsx';
import { InspectorKind, InspectorWear } from './item.tsx';
import { OrderBookLine } from './market.tsx';
import { bookKey, useOrderBooks } from './order-books.ts';
import { Lock, placeOf } from './place.tsx';
import { onItsOwn } from './tabs.ts';

const PICK_HEIGHT = 48;

const keyOf = ({ row }: StagedHolding) => selectionKey(row);

interface PicksProps {
  judged: readonly StagedHolding[];
  subject: HoldingRow | null;
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
  /** More than one account is in view, so each item names its own. */
  multiAccount: boolean;
  busyKeys: ReadonlySet<string>;
  onDeselect: (key: string) => void;
  onOpenItem: (marketHashName: string) => void;
}

/** The items that are selected, one of which is open: at first the one that was pressed last. */
export function Picks({ judged, subject, ...props }: PicksProps) {
  const viewport = useRef<HTMLElement>(null);
  const subjectKey = subject ? selectionKey(subject) : undefined;
  const [openKey, setOpenKey] = useState(subjectKey);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a press may lead to the same one again
  useLayoutEffect(() => setOpenKey((open) => subjectKey ?? open), [subject]);
  const list = useRowWindow(viewport, {
    rows: judged,
    rowKey: keyOf,
    rowHeight: PICK_HEIGHT,
    expandedKey: openKey,
    beginning: 0,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: one was opened, or asked for
  useLayoutEffect(() => {
    bringIntoSight(viewport.current?.querySelector('.row-place[data-expanded]'));
  }, [openKey, subject]);
  return (
    <section
      ref={viewport}
      className="flush scroll"
      aria-label="Selected items"
      onScroll={list.sight.onScroll}
    >
      <RowSpace
        list={list}
        render={({ row, verdict }) => {
          const key = selectionKey(row);
          const open = key === openKey;
          return (
            <Pick
              {...props}
              row={row}
              verdict={verdict}
              open={open}
              onToggle={() => setOpenKey(open ? undefined : key)}
            />
          );
        }}
      />
    </section>
  );
}

interface PickProps extends Omit<PicksProps, 'judged' | 'subject'>, StagedHolding {
  open: boolean;
  onToggle: () => void;
}

function Pick(props: PickProps) {
  const { row, accounts, units, multiAccount, open, onToggle, onDeselect } = props;
  const tabIndex = useTabIndex();
  const { name, accountId, marketHashName } = row;
  const tier = wearTier(row.paintWear);
  const place = placeOf(row, units);
  return (
    <>
      <div className="pick-row" data-open={open || undefined}>
        <Thumbnail url={row.imageUrl} name={name} size={34} />
        <button
          type="button"
          className="row-press"
          tabIndex={tabIndex}
          aria-expanded={open}
          aria-label={name}
          onClick={onToggle}
        />
        <div>
          <div className="row-name">
            <ItemName name={name} />
            {itemIsBusy(props.busyKeys, row) && <Icon name="hourglass" size={12} label="Busy" />}
            {lockOf(row, Date.now()) && <Icon name="lock" size={12} />}
            <Icon name={open ? 'chevron-up' : 'chevron-down'} size={12} />
          </div>
          <div className="row-meta">
            {multiAccount ? (
              <span className="cut">
                <span title={place}>
                  <Icon name={LOCATION[row.location].icon} size={12} label={place} />
                </span>
                {ownerName(row, accounts)}
              </span>
            ) : (
              <span className="cut">{place}</span>
            )}
            {tier && <span title={tier.label}>{tier.code}</span>}
            {row.paintWear !== null && <span>{formatFloat(row.paintWear)}</span>}
            <ListingMarks venues={listedVenues(row)} />
          </div>
        </div>
        <IconButton
          size="sm"
          icon="x"
          label={`Remove ${name} from selection`}
          tabIndex={tabIndex}
          onClick={() => onDeselect(selectionKey(row))}
        />
      </div>
      {open && (
        <div className="pick-detail">
          <Thumbnail url={row.imageUrl} name={name} size={84} />
          <InspectorKind rarity={row.rarity} collection={row.collection} />
          {multiAccount && <div className="hint">{place}</div>}
          <InspectorWear row={row} />
          <InspectorAccessories
            accessories={row.accessories}
            value={row.appliedValue}
            onOpen={props.onOpenItem}
          />
          {marketHashName && (
            <LiveBook accountId={accountId} name={marketHashName} phase={row.skinPhase} />
          )}
          <Lock row={row} />
          <Caption icon="info">{onItsOwn(props.verdict)}</Caption>
          <ItemMoreDetails row={row} accounts={accounts} units={units} />
        </div>
      )}
    </>
  );
}

function LiveBook(book: { accountId: string; name: string; phase: string | null }) {
  const books = useOrderBooks([book], true);
  return <OrderBookLine quote={books.get(bookKey(book.accountId, book.name))} phase={book.phase} />;
}
