import { useCallback, useEffect, useRef, useState } from 'react';
import type { NamedTrade } from '#shared/answers/named.ts';
import { type AccountCard, ownerName } from '../accounts/account-card.ts';
import { OwnerAvatar } from '../accounts/owner-avatar.tsx';
import { Icon } from '../kit/icon.tsx';
import { VenueMark } from '../kit/logos.tsx';
import { PagedRows } from '../kit/paged/rows.tsx';
import { useTabIndex } from '../kit/paged/walk.tsx';
import { Thumbnail } from '../kit/thumbnail.tsx';
import { invoke } from '../lib/engine.ts';
import { formatRelative } from '../lib/time/format.ts';
import { isFiltered, type TradeFilters } from './filters.ts';
import { stageBadge } from './stage.ts';
import { peerOf, quantityLine, TRADE_FLOW, tradeKey, tradeQuantity, tradeTitle } from './words.ts';

interface TradeListProps {
  accountIds: readonly string[];
  accounts: readonly AccountCard[];
  filters: TradeFilters;
  selectedKey: string | null;
  revision: number;
  onSelect: (trade: NamedTrade) => void;
  onFirstRows: (rows: readonly NamedTrade[]) => void;
}

/** The trades, newest first. */
export function TradeList(props: TradeListProps) {
  const { accountIds, accounts, filters, selectedKey, revision, onSelect, onFirstRows } = props;
  const { stage, origin, flow } = filters;
  // Of a trader who has scrolled on to later pages, not every notice reads them all again.
  const isOnFirstPage = useRef(true);
  const [applied, setApplied] = useState(revision);
  useEffect(() => {
    if (isOnFirstPage.current) setApplied(revision);
  }, [revision]);
  const load = useCallback(
    (cursor?: string) => {
      isOnFirstPage.current = cursor === undefined;
      return invoke({
        type: 'trades.list',
        accountIds: [...accountIds],
        ...(stage && { stage }),
        ...(origin && { origin }),
        ...(flow && { flow }),
        ...(cursor && { cursor }),
      });
    },
    [accountIds, stage, origin, flow],
  );
  const [emptyTitle, emptyHint] = isFiltered(filters)
    ? [
        'No trades match these filters',
        'Try another direction, kind or state, or reset the filters.',
      ]
    : [
        'No trades yet',
        "Trades appear here once an account's trade offers and history have been read.",
      ];
  return (
    <PagedRows<NamedTrade>
      infinite
      noun="trades"
      viewportCap={640}
      load={load}
      revision={applied}
      rowKey={tradeKey}
      onRows={onFirstRows}
      emptyTitle={emptyTitle}
      emptyHint={emptyHint}
      render={(trade) => (
        <TradeRow
          trade={trade}
          accounts={accounts}
          multiAccount={accountIds.length > 1}
          selected={tradeKey(trade) === selectedKey}
          onSelect={() => onSelect(trade)}
        />
      )}
    />
  );
}

interface TradeRowProps {
  trade: NamedTrade;
  accounts: readonly AccountCard[];
  multiAccount: boolean;
  selected: boolean;
  onSelect: () => void;
}

function TradeRow({ trade, accounts, multiAccount, selected, onSelect }: TradeRowProps) {
  const title = tradeTitle(trade, peerOf(trade, accounts));
  const stage = stageBadge(trade);
  const quantity = tradeQuantity(trade);
  const words = [title, TRADE_FLOW[trade.flow]?.label, stage.label].filter(Boolean);
  return (
    // biome-ignore lint/a11y: the keyboard has the button that covers the row, whose press comes here
    <div className="row trade-row" data-focused={selected || undefined} onClick={onSelect}>
      <Previews trade={trade} />
      <button
        type="button"
        className="row-press"
        tabIndex={useTabIndex()}
        aria-current={selected || undefined}
        aria-label={words.join(', ')}
        title={`${words.join(' · ')}\n${stage.hint}`}
      />
      <span className="trade-words">
        <span className="row-name">
          <span className="cut">{title}</span>
          {multiAccount && (
            <span title={ownerName(trade, accounts)}>
              <OwnerAvatar of={trade} accounts={accounts} size={18} />
            </span>
          )}
        </span>
        <span className="row-meta cut">
          <span className="stage" data-tone={stage.tone}>
            <Icon name={stage.icon} size={12} />
            {stage.label}
          </span>
          {(quantity > 2 || quantity === 0) && <span>{quantityLine(trade)}</span>}
          <span>{formatRelative(trade.sortAt)}</span>
        </span>
      </span>
    </div>
  );
}

/** Up to two of the items, with the trade's direction and its kind on the corners of the first. */
function Previews({ trade }: { trade: NamedTrade }) {
  const quantity = tradeQuantity(trade);
  const first = { name: trade.identitySource ? trade.name : 'No items', imageUrl: trade.imageUrl };
  const second = trade.second ?? (quantity > 1 ? first : null);
  const flow = TRADE_FLOW[trade.flow];
  return (
    <span className="previews">
      <span className="first">
        <Thumbnail url={first.imageUrl} name={first.name} size={26} />
        {flow && (
          <span data-corner="flow">
            <Icon name={flow.icon} size={10} strokeWidth={2.5} />
          </span>
        )}
        {trade.originClass !== 'other' && (
          <span data-corner="kind">
            {trade.originClass === 'marketplace' ? (
              <VenueMark venue="csfloat" size={11} decorative />
            ) : (
              <Icon name="arrow-left-right" size={10} strokeWidth={2.5} />
            )}
          </span>
        )}
      </span>
      {second && <Thumbnail url={second.imageUrl} name={second.name} size={26} />}
      {quantity > 2 && <span className="more">+</span>}
    </span>
  );
}
