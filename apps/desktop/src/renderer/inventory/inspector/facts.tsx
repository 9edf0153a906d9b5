import { useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import type { AccountCard } from '../../accounts/account-card.ts';
import { CopyButton } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { formatDateTime } from '../../lib/time/format.ts';
import { qualityLabel } from '../../lib/words/items.ts';
import { locationLabel } from '../../lib/words/states.ts';
import type { HoldingRow } from '../holding.ts';
import { unitAround } from '../units.ts';

interface Fact {
  label: string;
  value: string;
  mono?: boolean;
  copy?: false;
}

interface FactGroup {
  title: string;
  facts: Fact[];
}

export function factsOf(
  row: HoldingRow,
  accounts: readonly AccountCard[],
  units: readonly StorageUnitRow[],
): FactGroup[] {
  const owner = accounts.find(({ accountId }) => accountId === row.accountId);
  const unit = row.casketId ? unitAround(row, units) : undefined;
  const quality = qualityLabel(row.quality);
  const marketable = row.marketable === null ? 'Unknown' : row.marketable ? 'Yes' : 'No';
  const groups: FactGroup[] = [
    {
      title: 'Item',
      facts: known([
        ['Market name', row.marketHashName],
        ['Float', row.paintWear, true],
        ['Pattern', row.paintSeed, true],
        ['Asset ID', row.assetId, true],
      ]),
    },
    {
      title: 'Ownership',
      facts: [
        ...known([
          ['Account', owner?.accountName],
          ['Steam ID', owner?.steamId64, true],
          ['Location', locationLabel(row.location).label],
          ['Storage unit', unit?.label],
          ['Storage unit ID', row.casketId, true],
          ['Tradable after', row.tradableAfter && formatDateTime(row.tradableAfter)],
          [
            'Trade protected until',
            row.tradeProtectedUntil && formatDateTime(row.tradeProtectedUntil),
          ],
        ]),
        { label: 'Marketable', value: marketable, copy: false },
      ],
    },
    {
      title: 'Game data',
      facts: known([
        ['Def index', row.defIndex, true],
        ['Paint index', row.paintIndex, true],
        ['Quality', quality ? `${quality} (${row.quality})` : row.quality, quality === null],
        ['Identity key', row.matchKey || '—', true],
      ]),
    },
  ];
  return groups.filter(({ facts }) => facts.length > 0);
}

type Entry = [label: string, value: string | number | null | undefined, mono?: boolean];

const known = (entries: Entry[]): Fact[] =>
  entries.flatMap(([label, value, mono = false]) =>
    value === null || value === undefined || value === ''
      ? []
      : [{ label, value: String(value), mono }],
  );

interface ItemMoreDetailsProps {
  row: HoldingRow;
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
}

/** Every recorded fact of an item, folded away until it is wanted. */
export function ItemMoreDetails({ row, accounts, units }: ItemMoreDetailsProps) {
  const [open, setOpen] = useState(false);
  const groups = open ? factsOf(row, accounts, units) : [];
  const all = groups.flatMap(({ facts }) => facts.map(({ label, value }) => `${label}: ${value}`));
  return (
    <details className="item-facts" onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" size={14} />
        Show more details
      </summary>
      {open && (
        <>
          <CopyButton value={all.join('\n')} label="Copy all details" />
          {groups.map(({ title, facts }) => (
            <section key={title} aria-label={title}>
              <h2>{title}</h2>
              <dl>
                {facts.map(({ label, value, mono, copy }) => (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd>
                      <span className={mono ? 'mono' : undefined}>{value}</span>
                      {copy !== false && (
                        <CopyButton value={value} label={`Copy ${label.toLowerCase()}`} />
                      )}
                    </dd>
                  </div>
                ))}
              </dl>
            </section>
          ))}
        </>
      )}
    </details>
  );
}
