import type { ReactNode } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { InventoryFilter } from '#shared/commands/types.ts';
import type { AccountCard } from '../accounts/account-card.ts';
import type { HoldingRow } from './holding.ts';
import type { InventorySelection } from './selection.ts';
import type { ListRead } from './use-page-facts.ts';

/** What the page gives either layout of its list. */
export interface HoldingsViewProps {
  /** The accounts to read. */
  queryScope: readonly string[];
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
  filter: InventoryFilter;
  /** The trader has narrowed the list. */
  isFiltered: boolean;
  /** Another value reads the list anew: new names may put items in another order. */
  revision: string;
  /** Given each read of the list as it begins. */
  onRead: (read: ListRead) => void;
  /** What the accounts hold has changed since then. */
  isOld: boolean;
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

/** What the list says while it shows nothing. */
export function emptyWords(isFiltered: boolean): { emptyTitle: string; emptyHint: string } {
  return isFiltered
    ? {
        emptyTitle: 'Nothing matches these filters',
        emptyHint: 'Try a broader search, or reset the filters.',
      }
    : {
        emptyTitle: 'No items observed yet',
        emptyHint:
          'Items appear once the account has a CS2 Game Coordinator session and its inventory has been read.',
      };
}
