import type { ReactNode } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { AccountCard } from '../accounts/account-card.ts';
import type { HoldingRow } from './holding.ts';
import type { InventorySelection } from './selection.ts';

/** What the page gives either layout of its list. */
export interface HoldingsViewProps {
  /** The accounts to read. */
  queryScope: readonly string[];
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
  filter: InventoryFilter;
  /** Another value reads the list anew: new names may put items in another order. */
  revision: string;
  /** Told how much a read found in all. */
  onListed: (quantity: number) => void;
  selection: InventorySelection;
  onSelection: (selection: InventorySelection) => void;
  subject: HoldingRow | null;
  onSubject: (row: HoldingRow | null) => void;
  onDetail: (row: HoldingRow) => void;
  /** Stands in the head of the list. */
  header: ReactNode;
}
