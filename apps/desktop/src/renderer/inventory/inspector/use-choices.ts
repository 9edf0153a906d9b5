import { useRef, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { ActionGroup } from '../verdicts.ts';
import {
  type Destinations,
  destinationsOf,
  type Picked,
  type sharedWallet,
  unitChoices,
} from './pick.ts';
import type { AskMemo } from './transfer-check.ts';

/** Where things go: into which storage units, and to which account. It outlives every pick. */
export function useDestinations({ accountIds }: Picked, units: readonly StorageUnitRow[]) {
  const [namedUnits, setNamedUnits] = useState<Destinations>({});
  const [destinationAccount, onDestinationAccount] = useState('');
  const askMemo: AskMemo = useRef(null);
  const choices = unitChoices(accountIds, units, namedUnits);
  return {
    choices,
    destinations: destinationsOf(choices),
    unitMissing: choices.some(({ chosen }) => chosen === undefined),
    chooseUnit: (accountId: string, casketId: string) =>
      setNamedUnits({ ...namedUnits, [accountId]: casketId }),
    destinationAccount,
    onDestinationAccount,
    askMemo,
  };
}

interface SetChoice {
  setKey: string;
  tab: ActionGroup | null;
  price: { currency: number; text: string } | null;
}

/**
 * The open action and its one price. They go with the frozen set that they were chosen for, or one press
 * would sell the next at this one's price. Picked items have their prices in the workspace, so the action
 * stays open from one to the next.
 */
export function useSetChoice(
  { selection: { manifest } }: Picked,
  wallet: ReturnType<typeof sharedWallet>,
) {
  const setKey = manifest?.token ?? 'items';
  const [last, setChoice] = useState<SetChoice | null>(null);
  const choice = last?.setKey === setKey ? last : { setKey, tab: null, price: null };
  const { tab, price } = choice;
  const isInWallet = wallet.kind === 'shared' && wallet.currency === price?.currency;
  return {
    tab,
    openTab: (next: ActionGroup) => setChoice({ ...choice, tab: next }),
    // A figure that was typed for one currency is no price in another.
    price: isInWallet ? (price?.text ?? '') : '',
    onPrice: (currency: number, text: string) =>
      setChoice({ ...choice, price: { currency, text } }),
    forget: () => setChoice(null),
  };
}
