import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { type AccountCard, ownerName } from '../../accounts/account-card.ts';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { InspectorAccessories } from '../../kit/items/accessories.tsx';
import { Badge, Caption } from '../../kit/marks.tsx';
import { Empty } from '../../kit/panels.tsx';
import { plural } from '../../lib/words/text.ts';
import {
  DISPLAY_ONLY_CAPTION,
  type HoldingRow,
  isDisplayOnly,
  listedVenues,
  lockOf,
} from '../holding.ts';
import {
  type InventorySelection,
  selectedRows,
  selectionKey,
  selectionQuantity,
} from '../selection.ts';
import { unitOfItem } from '../units.ts';
import { ItemMoreDetails } from './facts.tsx';
import { InspectorHero, InspectorWear } from './item.tsx';
import { Picks } from './picks.tsx';
import { Place } from './place.tsx';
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
      {rows.length > 1 && (
        <>
          <section>
            <div className="inspector-title">
              <Icon name="list-checks" />
              {plural(selectionQuantity(selection), 'item')} selected
            </div>
            <div className="hint">{breakdown(rows, Date.now())}</div>
          </section>
          <Picks {...props} rows={rows} multiAccount={props.accountIds.length > 1} />
        </>
      )}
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
        account={accountIds.length > 1 ? ownerName(row, accounts) : undefined}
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
