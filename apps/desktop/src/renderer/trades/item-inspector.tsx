import type { ReactNode } from 'react';
import type { NamedTradeDetail } from '#shared/answers/named.ts';
import type { IdentitySource } from '#shared/answers/trades.ts';
import { type AccountCard, ownerName } from '../accounts/account-card.ts';
import { InspectorHero, InspectorWear } from '../inventory/inspector/item.tsx';
import { IconButton } from '../kit/button.tsx';
import { type GlyphName, Icon } from '../kit/icon.tsx';
import { Badge, Caption } from '../kit/marks.tsx';
import { FactDetails } from '../kit/record/facts.tsx';
import { formatUsd } from '../lib/money/format.ts';
import { formatDateTime } from '../lib/time/format.ts';
import { lockLabel, UNRESOLVED_REASON } from '../lib/words/states.ts';
import { tradeItemFacts } from './facts.ts';
import { SIDE_ICON, sideHeading, type TradeItem, whereNow } from './words.ts';

const IDENTITY_SOURCE: Readonly<Record<IdentitySource, string | undefined>> = {
  holding: 'Matched to the item in your inventory',
  'peer-holding': 'Matched to the item on your other account',
  'csfloat-listing': "From CSFloat's listing of it",
  'market-name': "From Steam's description: no float or pattern was observed",
  none: UNRESOLVED_REASON['no-identity'],
};

interface TradeItemInspectorProps {
  item: TradeItem;
  entry: NamedTradeDetail;
  accounts: readonly AccountCard[];
  multiAccount: boolean;
  onClose: () => void;
}

/** One traded item: how it was identified, what it fetched, and where it is now. */
export function TradeItemInspector(props: TradeItemInspectorProps) {
  const { item, entry, accounts, multiAccount, onClose } = props;
  const { side, quantity, identitySource, unresolved, csfloatPriceCents } = item;
  const { tradeProtectedUntil, tradableAfter } = item;
  const where = whereNow(item, entry, accounts);
  return (
    <aside className="inspector trade-item scroll" aria-label="Item inspector">
      <IconButton size="sm" icon="x" label="Close the item" onClick={onClose} />
      <InspectorHero {...item} account={multiAccount ? ownerName(entry, accounts) : undefined} />
      <section className="told">
        <div className="badges">
          <Badge tone="quiet" icon={SIDE_ICON[side]}>
            {sideHeading(side, entry)}
          </Badge>
          {quantity > 1 && <Badge icon="layers">× {quantity.toLocaleString()}</Badge>}
          {item.missing === 1 && <GoneBadge />}
        </div>
        <Caption icon="info">{IDENTITY_SOURCE[identitySource] ?? identitySource}</Caption>
        {unresolved && unresolved !== 'no-identity' && (
          <Caption icon="info">{UNRESOLVED_REASON[unresolved] ?? unresolved}</Caption>
        )}
        {csfloatPriceCents !== null && (
          <Caption tone="accent" icon="shopping-cart">
            {side === 'GIVE' ? 'Sold' : 'Bought'} on CSFloat for {formatUsd(csfloatPriceCents)}
          </Caption>
        )}
      </section>
      <section>
        <InspectorWear row={item} />
        <Line icon={where.icon}>{where.text}</Line>
        {isAhead(tradeProtectedUntil) && (
          <Line icon="lock">{lockLabel('trade', tradeProtectedUntil)}</Line>
        )}
        {isAhead(tradableAfter) && (
          <Line icon="clock">Tradable after {formatDateTime(tradableAfter)}</Line>
        )}
      </section>
      <section>
        <FactDetails summary="Show more details" groups={() => tradeItemFacts(item)} />
      </section>
    </aside>
  );
}

export function GoneBadge() {
  return (
    <Badge tone="warn" icon="alert-circle">
      No longer with the giver
    </Badge>
  );
}

function isAhead(instant: string | null): instant is string {
  return instant !== null && Date.parse(instant) > Date.now();
}

function Line({ icon, children }: { icon: GlyphName; children: ReactNode }) {
  return (
    <div className="facts-line">
      <Icon name={icon} size={14} />
      {children}
    </div>
  );
}
