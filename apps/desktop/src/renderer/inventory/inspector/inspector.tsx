import { useEffect, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { AccountCard } from '../../accounts/account-card.ts';
import { Button, IconButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { InspectorAccessories } from '../../kit/items/accessories.tsx';
import { Badge, Caption } from '../../kit/marks.tsx';
import { Empty } from '../../kit/panels.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { formatFloat, wearTier } from '../../lib/words/items.ts';
import { LOCATION, locationLabel, lockLabel } from '../../lib/words/states.ts';
import { plural } from '../../lib/words/text.ts';
import {
  DISPLAY_ONLY_CAPTION,
  type HoldingRow,
  isDisplayOnly,
  listedVenues,
  lockOf,
} from '../holding.ts';
import { ListingMarks } from '../listing-marks.tsx';
import {
  type InventorySelection,
  selectedRows,
  selectionKey,
  selectionQuantity,
} from '../selection.ts';
import { itemName, unitAround, unitOfItem } from '../units.ts';
import { ItemMoreDetails } from './facts.tsx';
import { InspectorHero, InspectorKind, InspectorWear } from './item.tsx';
import { UnitFill, UnitName } from './unit.tsx';

const FROZEN_HINT = 'The frozen selection is held as one set, not item by item.';

interface ItemInspectorProps {
  /** The accounts in view. */
  accountIds: readonly string[];
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
  selection: InventorySelection;
  subject: HoldingRow | null;
  onDeselect: (key: string) => void;
  onUnitRenamed: () => void;
  onShowUnit: (unit: StorageUnitRow) => void;
}

/** Describes what is picked, or the item last pressed. */
export function ItemInspector(props: ItemInspectorProps) {
  const { selection, subject } = props;
  const selected = selectedRows(selection);
  const rows = selected.length > 0 ? selected : subject ? [subject] : [];
  const [single] = rows;
  return (
    <aside className="inspector scroll" aria-label="Item inspector">
      {single === undefined && (
        <Empty icon="package" title="No item selected" hint={selection.manifest && FROZEN_HINT} />
      )}
      {single && rows.length === 1 && <SingleItem {...props} row={single} />}
      {rows.length > 1 && <SeveralItems {...props} rows={rows} />}
    </aside>
  );
}

function SingleItem({
  row,
  accountIds,
  accounts,
  units,
  selection,
  onUnitRenamed,
  onShowUnit,
}: ItemInspectorProps & { row: HoldingRow }) {
  const unit = unitOfItem(row, units);
  return (
    <>
      <InspectorHero
        {...row}
        account={accountIds.length > 1 ? accountName(row, accounts) : undefined}
        heading={unit && <UnitName key={unit.casketId} unit={unit} onSettled={onUnitRenamed} />}
        beneath={<InspectorAccessories accessories={row.accessories} value={row.appliedValue} />}
      />
      {unit && (
        <section>
          <Button icon="search" onClick={() => onShowUnit(unit)}>
            Show items in storage unit
          </Button>
        </section>
      )}
      {selection.manifest && (
        <section title="This selection is frozen: a later inventory change will not add to it.">
          <Badge icon="lock">Frozen</Badge>
        </section>
      )}
      <section>
        <InspectorWear row={row} />
        <Place row={row} units={units} />
        {isDisplayOnly(row) && <Caption icon="info">{DISPLAY_ONLY_CAPTION}</Caption>}
        {unit && <UnitFill unit={unit} />}
        <ItemMoreDetails key={selectionKey(row)} row={row} accounts={accounts} units={units} />
      </section>
    </>
  );
}

function SeveralItems({
  rows,
  accountIds,
  accounts,
  units,
  selection,
  subject,
  onDeselect,
}: ItemInspectorProps & { rows: readonly HoldingRow[] }) {
  const subjectKey = subject && selectionKey(subject);
  const [openKey, setOpenKey] = useState(subjectKey);
  // The list opens at the item that was pressed last.
  useEffect(() => setOpenKey(subjectKey), [subjectKey]);
  return (
    <>
      <section>
        <div className="inspector-title">
          {plural(selectionQuantity(selection), 'item')} selected
        </div>
        <div className="hint">{breakdown(rows, Date.now())}</div>
      </section>
      <section className="flush" aria-label="Selected items">
        {rows.map((row) => {
          const key = selectionKey(row);
          const open = key === openKey;
          const name = itemName(row, units);
          const tier = wearTier(row.paintWear);
          return (
            <div key={key} className="pick" data-open={open || undefined}>
              <div className="pick-row">
                <Thumbnail url={row.imageUrl} name={name} size={34} />
                <button
                  type="button"
                  className="row-press"
                  aria-expanded={open}
                  aria-label={name}
                  onClick={() => setOpenKey(open ? null : key)}
                />
                <div>
                  <div className="row-name">
                    <span className="cut">{name}</span>
                    {lockOf(row, Date.now()) && <Icon name="lock" size={12} />}
                  </div>
                  <div className="row-meta">
                    <span className="cut">{placeOf(row, units)}</span>
                    {tier && <span>{tier.label}</span>}
                    {row.paintWear !== null && <span>{formatFloat(row.paintWear)}</span>}
                    <ListingMarks venues={listedVenues(row)} />
                  </div>
                </div>
                <IconButton
                  size="sm"
                  icon="x"
                  label={`Remove ${name} from selection`}
                  onClick={() => onDeselect(key)}
                />
              </div>
              {open && (
                <div className="pick-detail">
                  <Thumbnail url={row.imageUrl} name={name} size={84} />
                  <InspectorKind rarity={row.rarity} collection={row.collection} />
                  {accountIds.length > 1 && (
                    <div className="hint">{accountName(row, accounts)}</div>
                  )}
                  <InspectorWear row={row} />
                  <InspectorAccessories accessories={row.accessories} value={row.appliedValue} />
                  <Lock row={row} />
                  <ItemMoreDetails row={row} accounts={accounts} units={units} />
                </div>
              )}
            </div>
          );
        })}
      </section>
    </>
  );
}

function Place({ row, units }: { row: HoldingRow; units: readonly StorageUnitRow[] }) {
  return (
    <>
      <div className="facts-line">
        <Icon name={LOCATION[row.location].icon} size={14} />
        {placeOf(row, units)}
        <span className="end">
          <ListingMarks venues={listedVenues(row)} size={18} />
        </span>
      </div>
      <Lock row={row} />
    </>
  );
}

function Lock({ row }: { row: HoldingRow }) {
  const lock = lockOf(row, Date.now());
  return lock ? (
    <Caption icon="lock" tone="warn">
      {lockLabel(lock.kind, lock.until)}
    </Caption>
  ) : null;
}

function placeOf(row: HoldingRow, units: readonly StorageUnitRow[]): string {
  if (row.location !== 'CASKET') return locationLabel(row.location).label;
  return `In ${unitAround(row, units)?.label ?? `unit ${row.casketId}`}`;
}

function accountName({ accountId }: HoldingRow, accounts: readonly AccountCard[]): string {
  return accounts.find((account) => account.accountId === accountId)?.accountName ?? accountId;
}

/** "3 in inventory, 1 in storage, 2 listed". */
export function breakdown(rows: readonly HoldingRow[], nowMs: number): string {
  const counts: [number, string][] = [
    [rows.filter(({ location }) => location === 'MAIN').length, 'in inventory'],
    [rows.filter(({ location }) => location === 'CASKET').length, 'in storage'],
    [rows.filter((row) => listedVenues(row).length > 0).length, 'listed'],
    [rows.filter((row) => lockOf(row, nowMs)).length, 'locked'],
  ];
  return counts
    .filter(([count]) => count > 0)
    .map(([count, what]) => `${count} ${what}`)
    .join(', ');
}
