import { type ReactNode, useState } from 'react';
import type { NamedTrade } from '#shared/answers/named.ts';
import type { AccountCard } from '../accounts/account-card.ts';
import { PageHeader } from '../kit/paged/page-header.tsx';
import { Empty, Notice } from '../kit/panels.tsx';
import { InspectorSplit } from '../kit/split/split.tsx';
import { Segmented } from '../kit/toggles.tsx';
import type { TradeFilters } from './filters.ts';
import { TradeHeader } from './header.tsx';
import { TradeItemInspector } from './item-inspector.tsx';
import { type ItemView, TradeItems } from './items.tsx';
import { TradeList } from './rail.tsx';
import { TradeToolbar } from './toolbar.tsx';
import {
  type LoadedTrade,
  type SelectedTrade,
  useTrade,
  useTradeCounts,
  useTradeRevision,
} from './use-trades.ts';
import { peerOf, type TradeItem, tradeKey, tradeQuantity } from './words.ts';

const GROUPED_THRESHOLD = 15;

const ITEM_VIEWS = [
  { id: 'grouped', label: 'Grouped', icon: 'layers' },
  { id: 'tiles', label: 'Tiles', icon: 'dashboard' },
] as const;

interface TradesViewProps {
  /** The same list until the scope changes. */
  accountIds: readonly string[];
  accounts: readonly AccountCard[];
}

export function TradesView({ accountIds, accounts }: TradesViewProps) {
  const [filters, setFilters] = useState<TradeFilters>({});
  const [selected, setSelected] = useState<SelectedTrade | null>(null);
  const [subject, setSubject] = useState<TradeItem | null>(null);
  const [chosen, setChosen] = useState<{ key: string | null; view: ItemView } | null>(null);
  const revision = useTradeRevision(accountIds);
  const counts = useTradeCounts(accountIds, revision);
  const loaded = useTrade(selected, revision);

  const entry = loaded?.entry;
  const selectedKey = selected && tradeKey(selected);
  const multiAccount = accountIds.length > 1;
  const byDefault = entry && tradeQuantity(entry) > GROUPED_THRESHOLD ? 'grouped' : 'tiles';
  const view = chosen?.key === selectedKey ? chosen.view : byDefault;

  function select({ accountId, entryKey }: NamedTrade) {
    if (tradeKey({ accountId, entryKey }) === selectedKey) return;
    setSelected({ accountId, entryKey });
    setSubject(null);
  }

  /** The button goes with the inspector, so the keyboard returns to the item. */
  function closeItem() {
    const item = '.trade .tile[data-focused], .trade [data-focused] > .row-press';
    document.querySelector<HTMLElement>(item)?.focus({ preventScroll: true });
    setSubject(null);
  }

  return (
    <>
      <PageHeader
        actions={
          entry && (
            <Segmented
              label="Item view"
              value={view}
              options={ITEM_VIEWS}
              onChange={(next) => setChosen({ key: selectedKey, view: next })}
            />
          )
        }
      />
      <TradeToolbar
        filters={filters}
        counts={counts}
        onChange={(next) => {
          setFilters(next);
          setSubject(null);
        }}
      />
      <InspectorSplit
        layout="trades"
        rail={
          <TradeList
            accountIds={accountIds}
            accounts={accounts}
            filters={filters}
            selectedKey={selectedKey}
            revision={revision}
            onSelect={select}
            onFirstRows={([first]) => first && !selected && select(first)}
          />
        }
        inspector={
          entry &&
          subject && (
            <TradeItemInspector
              item={subject}
              entry={entry}
              accounts={accounts}
              multiAccount={multiAccount}
              onClose={closeItem}
            />
          )
        }
      >
        <TradePane key={selectedKey} isSelected={selected !== null} loaded={loaded}>
          {entry && (
            <>
              <TradeHeader entry={entry} accounts={accounts} multiAccount={multiAccount} />
              <TradeItems
                entry={entry}
                view={view}
                peer={peerOf(entry, accounts)}
                subject={subject}
                onSubject={setSubject}
                revision={revision}
              />
            </>
          )}
        </TradePane>
      </InspectorSplit>
    </>
  );
}

interface TradePaneProps {
  isSelected: boolean;
  loaded: LoadedTrade | null;
  children: ReactNode;
}

/** The trade, or why there is none to show. */
function TradePane({ isSelected, loaded, children }: TradePaneProps) {
  return (
    <article className="trade scroll">
      {!isSelected && <Empty icon="arrow-left-right" title="No trade selected" />}
      {isSelected && !loaded && <Empty icon="loader" title="Reading the trade…" />}
      {loaded?.error && (
        <Notice tone="warn" role="alert" title="This trade could not be read">
          {loaded.error}
        </Notice>
      )}
      {loaded && !loaded.entry && !loaded.error && (
        <Empty title="That trade is no longer recorded" />
      )}
      {children}
    </article>
  );
}
