import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { AccountCard } from '../../accounts/account-card.ts';
import { FactDetails, type FactGroup, knownFacts, MONO, NO_COPY } from '../../kit/record/facts.tsx';
import { formatDateTime } from '../../lib/time/format.ts';
import { qualityLabel } from '../../lib/words/items.ts';
import { locationLabel } from '../../lib/words/states.ts';
import type { HoldingRow } from '../holding.ts';
import { unitAround } from '../units.ts';

export function factsOf(
  row: HoldingRow,
  accounts: readonly AccountCard[],
  units: readonly StorageUnitRow[],
): FactGroup[] {
  const owner = accounts.find(({ accountId }) => accountId === row.accountId);
  const unit = row.casketId ? unitAround(row, units) : undefined;
  const marketable = row.marketable === null ? 'Unknown' : row.marketable ? 'Yes' : 'No';
  const groups: FactGroup[] = [
    {
      title: 'Item',
      facts: knownFacts([
        ['Market name', row.marketHashName],
        ['Float', row.paintWear, MONO],
        ['Pattern', row.paintSeed, MONO],
        ['Asset ID', row.assetId, MONO],
      ]),
    },
    {
      title: 'Ownership',
      facts: knownFacts([
        ['Account', owner?.accountName],
        ['Steam ID', owner?.steamId64, MONO],
        ['Location', locationLabel(row.location).label],
        ['Storage unit', unit?.label],
        ['Storage unit ID', row.casketId, MONO],
        ['Tradable after', row.tradableAfter && formatDateTime(row.tradableAfter)],
        [
          'Trade protected until',
          row.tradeProtectedUntil && formatDateTime(row.tradeProtectedUntil),
        ],
        ['Marketable', marketable, NO_COPY],
      ]),
    },
    gameFacts(row),
  ];
  return groups.filter(({ facts }) => facts.length > 0);
}

interface GameData extends Record<'defIndex' | 'paintIndex' | 'quality', number | null> {
  matchKey: string;
}

/** The numbers by which the game knows an item. */
export function gameFacts({ defIndex, paintIndex, quality, matchKey }: GameData): FactGroup {
  const label = qualityLabel(quality);
  return {
    title: 'Game data',
    facts: knownFacts([
      ['Def index', defIndex, MONO],
      ['Paint index', paintIndex, MONO],
      ['Quality', label ? `${label} (${quality})` : quality, { mono: label === null }],
      ['Identity key', matchKey || '—', MONO],
    ]),
  };
}

interface ItemMoreDetailsProps {
  row: HoldingRow;
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
}

/** Every recorded fact of an item, folded away until it is wanted. */
export function ItemMoreDetails({ row, accounts, units }: ItemMoreDetailsProps) {
  return <FactDetails summary="Show more details" groups={() => factsOf(row, accounts, units)} />;
}
