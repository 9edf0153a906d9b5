import type { NamedTradeDetail } from '#shared/answers/named.ts';
import { type AccountCard, ownerName } from '../accounts/account-card.ts';
import { OwnerAvatar } from '../accounts/owner-avatar.tsx';
import { Icon } from '../kit/icon.tsx';
import { VenueMark } from '../kit/logos.tsx';
import { Caption, StatusBadge } from '../kit/marks.tsx';
import { FactDetails } from '../kit/record/facts.tsx';
import { formatDateTime } from '../lib/time/format.ts';
import { stateLabel, TRADE_STATUS } from '../lib/words/states.ts';
import { tradeFacts } from './facts.ts';
import { describeTradeState, describeUnpaid, stageBadge } from './stage.ts';
import { describeOrigin, peerOf } from './words.ts';

interface TradeHeaderProps {
  entry: NamedTradeDetail;
  accounts: readonly AccountCard[];
  multiAccount: boolean;
}

/** What the trade was for and how far it has come; all that is recorded of it lies folded below. */
export function TradeHeader({ entry, accounts, multiAccount }: TradeHeaderProps) {
  const account = ownerName(entry, accounts);
  const peer = peerOf(entry, accounts);
  const onlyMatch = entry.csfloat.length === 1 ? entry.csfloat[0] : undefined;
  const itemName = onlyMatch?.name ?? (entry.identitySource ? entry.name : null);
  const origin = describeOrigin(entry, { account, peer, itemName });
  const { hint, ...stage } = stageBadge(entry);
  const state = describeUnpaid(entry) ?? describeTradeState(entry, peer ?? 'the other party');
  return (
    <header className="trade-header">
      <div className="trade-origin">
        {origin.venue ? (
          <VenueMark venue={origin.venue} size={22} decorative />
        ) : (
          <Icon name={origin.icon} size={18} />
        )}
        <div className="words">
          <h2 className="inspector-title">{origin.title}</h2>
          {origin.detail && <div className="hint">{origin.detail}</div>}
        </div>
        {multiAccount && (
          <span className="owner">
            <OwnerAvatar of={entry} accounts={accounts} size={16} />
            {account}
          </span>
        )}
        <StatusBadge {...stage} title={hint} />
      </div>
      <div className="trade-state" role="status" data-tone={state.tone}>
        <Icon name={state.icon} size={15} />
        <div>
          {state.headline}
          {state.detail && <Caption tone="quiet">{state.detail}</Caption>}
        </div>
      </div>
      <FactDetails summary="Details" groups={() => tradeFacts(entry, account, peer)}>
        <StatusHistory timeline={entry.timeline} />
      </FactDetails>
    </header>
  );
}

function StatusHistory({ timeline }: Pick<NamedTradeDetail, 'timeline'>) {
  if (timeline.length === 0) return null;
  return (
    <section aria-label="Status history">
      <h2>Status history</h2>
      <dl>
        {timeline.map(({ at, source, raw, status }) => (
          <div key={`${at} ${source} ${raw}`} title={`Steam code ${raw}`}>
            <dt>{formatDateTime(at)}</dt>
            <dd>
              {source === 'offer' ? 'Offer' : 'Trade'}{' '}
              {stateLabel(TRADE_STATUS, status).label.toLowerCase()}
            </dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
