import type { RenameAnswer, StorageUnitRow } from '#shared/answers/inventory.ts';
import { type HoldingRow, isStorageUnit } from './holding.ts';

const UNIT_CAPACITY = 1000;

export function unitName({ label }: Pick<StorageUnitRow, 'label'>): string {
  return label || 'Unnamed unit';
}

/** The storage unit that a row is, where it is one that was read. */
export function unitOfItem(
  row: Pick<HoldingRow, 'accountId' | 'localId' | 'defIndex'>,
  units: readonly StorageUnitRow[],
): StorageUnitRow | undefined {
  if (!isStorageUnit(row)) return undefined;
  return units.find(
    ({ accountId, localId }) => accountId === row.accountId && localId === row.localId,
  );
}

/** The storage unit that a row lies in. */
export function unitAround(
  { accountId, casketId }: Pick<HoldingRow, 'accountId' | 'casketId'>,
  units: readonly StorageUnitRow[],
): StorageUnitRow | undefined {
  return units.find((unit) => unit.accountId === accountId && unit.casketId === casketId);
}

export function itemName(
  row: Pick<HoldingRow, 'accountId' | 'localId' | 'defIndex' | 'name'>,
  units: readonly StorageUnitRow[],
): string {
  const unit = unitOfItem(row, units);
  return unit ? unitName(unit) : row.name;
}

export function unitGroupName(quantity: number): string {
  return quantity === 1 ? 'Storage Unit' : 'Storage Units';
}

export function unitFill(reportedCount: number) {
  const used = Math.max(0, reportedCount);
  return {
    used,
    free: Math.max(0, UNIT_CAPACITY - used),
    full: used >= UNIT_CAPACITY,
    capacity: UNIT_CAPACITY,
  };
}

export interface RenameNote {
  tone: 'positive' | 'warn' | 'quiet';
  text: string;
}

export function describeRename(
  { outcome, state, label }: RenameAnswer,
  requested: string,
): RenameNote {
  if (state === 'DONE') return { tone: 'positive', text: `Steam shows “${label ?? ''}”` };
  if (outcome === 'DEFINITIVELY_REJECTED') {
    return { tone: 'warn', text: 'Steam refused the rename' };
  }
  return { tone: 'quiet', text: `Asked for “${requested}”; waiting for Steam to show it` };
}
