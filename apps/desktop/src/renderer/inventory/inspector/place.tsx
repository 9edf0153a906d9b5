import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { Icon } from '../../kit/icon.tsx';
import { Caption } from '../../kit/marks.tsx';
import { LOCATION, locationLabel, lockLabel } from '../../lib/words/states.ts';
import { type HoldingRow, listedVenues, lockOf } from '../holding.ts';
import { ListingMarks } from '../listing-marks.tsx';
import { unitAround } from '../units.ts';

/** Where an item is, on which venues it is listed, and what holds it there. */
export function Place({ row, units }: { row: HoldingRow; units: readonly StorageUnitRow[] }) {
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

export function Lock({ row }: { row: HoldingRow }) {
  const lock = lockOf(row, Date.now());
  return lock ? (
    <Caption icon="lock" tone="warn">
      {lockLabel(lock.kind, lock.until)}
    </Caption>
  ) : null;
}

export function placeOf(row: HoldingRow, units: readonly StorageUnitRow[]): string {
  if (row.location !== 'CASKET') return locationLabel(row.location).label;
  return `In ${unitAround(row, units)?.label ?? `unit ${row.casketId}`}`;
}
