import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { NO_WALLET_TO_SELL } from '#shared/answers/told-apart.ts';
import type { ViewAccount } from '../../accounts/account-card.ts';
import type { HoldingRow } from '../holding.ts';
import {
  EMPTY_SELECTION,
  type InventorySelection,
  selectedRows,
  selectionQuantity,
  withRow,
} from '../selection.ts';

/** What the inspector is about. */
export interface Picked {
  /** What a command names: the selection, or else one unit of the item in focus. */
  selection: InventorySelection;
  /** Of a frozen selection the window knows only the item in focus, which stands for all. */
  rows: readonly HoldingRow[];
  count: number;
  frozen: boolean;
  /** The accounts that hold it. */
  accountIds: readonly string[];
}

export function pickOf(chosen: InventorySelection, subject: HoldingRow | null): Picked {
  const focused = subject ? withRow(EMPTY_SELECTION, subject, 1) : EMPTY_SELECTION;
  const { manifest } = chosen;
  const selection = manifest || chosen.rows.size > 0 ? chosen : focused;
  const rows = selectedRows(manifest ? focused : selection);
  return {
    selection,
    rows,
    count: selectionQuantity(selection),
    frozen: manifest !== undefined,
    accountIds: manifest?.accountIds ?? [...new Set(rows.map(({ accountId }) => accountId))],
  };
}

/** A storage unit for each account, by its `casketId`. */
export type Destinations = Readonly<Record<string, string>>;

interface UnitChoice {
  accountId: string;
  units: readonly StorageUnitRow[];
  /** None until the trader has said which of several. */
  chosen: StorageUnitRow | undefined;
}

/** One choice for each account that has a storage unit. A sole unit needs no asking. */
export function unitChoices(
  accountIds: readonly string[],
  all: readonly StorageUnitRow[],
  destinations: Destinations,
): UnitChoice[] {
  return accountIds.flatMap((accountId) => {
    const units = all.filter((unit) => unit.accountId === accountId);
    const named = units.find(({ casketId }) => casketId === destinations[accountId]);
    const chosen = units.length === 1 ? units[0] : named;
    // CS2 puts nothing into one without a name.
    return units.length === 0
      ? []
      : { accountId, units, chosen: chosen?.label ? chosen : undefined };
  });
}

export function destinationsOf(choices: readonly UnitChoice[]): Destinations {
  return Object.fromEntries(
    choices.flatMap(({ accountId, chosen }) => (chosen ? [[accountId, chosen.casketId]] : [])),
  );
}

type SharedWallet = { kind: 'shared'; currency: number } | { kind: 'none'; why: string };

/** One figure is one price only where it is read in one currency. */
export function sharedWallet(
  accountIds: readonly string[],
  accounts: readonly ViewAccount[],
): SharedWallet {
  const currencies = new Set<number>();
  for (const id of accountIds) {
    const account = accounts.find(({ accountId }) => accountId === id);
    if (!account?.currency) {
      const why = account?.lacksWallet
        ? `${account.accountName}: ${NO_WALLET_TO_SELL}`
        : `The wallet currency of ${account?.accountName ?? id} is not known yet. Connect the account, so that its market is read.`;
      return { kind: 'none', why };
    }
    currencies.add(account.currency);
  }
  const [currency] = currencies;
  if (currency !== undefined && currencies.size === 1) return { kind: 'shared', currency };
  const why =
    'These accounts have wallets in different currencies, so one price would not mean the same on each. Select the items of one account at a time.';
  return { kind: 'none', why };
}
