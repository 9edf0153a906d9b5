import type { CommandOf } from '#shared/commands/types.ts';
import { type InventorySelection, selectionKey } from './selection.ts';

type SubmitCommand = CommandOf<'command.submit'>;
type HoldingCommandKind = Exclude<SubmitCommand['kind'], 'TRANSFER' | 'RELIST'>;

const PRICED: readonly HoldingCommandKind[] = ['LIST', 'REPRICE'];

interface SubmitTerms {
  /** The storage unit chosen for each account; an empty choice is none. */
  destinations: Readonly<Record<string, string>>;
  /** What the seller receives for each, where the kind has a price. */
  priceCents: number | null;
  /** In which the trader read the price. */
  currency?: number;
  /** Prices of single rows, by selection key; they outrank the common one. */
  prices?: ReadonlyMap<string, number>;
  /** What else claims the items, and that the trader accepts to override it. */
  consent?: SubmitCommand['consent'];
}

/** The command that asks for one kind of work on everything picked. */
export function buildCommand(
  kind: HoldingCommandKind,
  { rows, manifest }: InventorySelection,
  { destinations, priceCents, currency, prices, consent = [] }: SubmitTerms,
): SubmitCommand {
  const chosen = Object.fromEntries(
    Object.entries(destinations).filter(([, casketId]) => casketId !== ''),
  );
  const priced = (cents: number | null | undefined) =>
    PRICED.includes(kind) && cents
      ? { priceReceiveCents: cents, ...(currency && { currency }) }
      : {};
  const command: SubmitCommand = {
    type: 'command.submit',
    commandId: crypto.randomUUID(),
    kind,
    // One that is not free must not bar thousands, and only so does the answer tell what is left out.
    oneByOne: true,
    ...(consent.length > 0 && { consent }),
    // A person who presses has decided, also within a venue's interval between price changes.
    ...(kind === 'REPRICE' && { force: true }),
  };
  if (manifest) {
    const { token: manifestToken, revision: manifestRevision } = manifest;
    const frozen = { manifestToken, manifestRevision, destinations: chosen };
    return { ...command, ...frozen, ...priced(priceCents) };
  }
  const members = [...rows.values()].map(({ row, quantity }) => {
    const destinationCasketId = chosen[row.accountId];
    return {
      accountId: row.accountId,
      localId: row.localId,
      quantity,
      ...(row.casketId && { sourceCasketId: row.casketId }),
      ...(destinationCasketId && { destinationCasketId }),
      ...priced(prices?.get(selectionKey(row)) ?? priceCents),
    };
  });
  return { ...command, members };
}
