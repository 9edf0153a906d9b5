import { useState } from 'react';
import type { SteamConnection } from '#shared/answers/accounts.ts';
import { isBeyondView, ownerName, type ViewAccount } from '../../accounts/account-card.ts';
import { OwnerAvatar } from '../../accounts/owner-avatar.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { VenueMark } from '../../kit/logos.tsx';
import { Badge, Caption } from '../../kit/marks.tsx';
import { Empty, Notice } from '../../kit/panels.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { Tip } from '../../kit/tip.tsx';
import { engine } from '../../lib/engine.ts';
import { grouped } from '../../lib/grouped.ts';
import { formatAmount } from '../../lib/money/format.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { formatRelative } from '../../lib/time/format.ts';
import { listed, plural } from '../../lib/words/text.ts';
import { Alert, Unanswered } from '../unanswered.tsx';
import type { OwedRow, WaitingState } from './use-waiting.ts';
import {
  deadlineOf,
  floorSentence,
  isOverdue,
  isSale,
  priceChangeTerms,
  waitingBadge,
  waitingKindLabel,
  waitingNotice,
  waitingNoticeTitle,
  waitingTitle,
} from './words.ts';

/** Says whose listings are meant, or all with null, where the views do not show them. */
export type OpenListings = (route: { accountId?: string | null }) => void;

interface WaitingListProps {
  waiting: WaitingState;
  accounts: readonly ViewAccount[];
  connections: readonly SteamConnection[];
  onOpenListings?: OpenListings;
}

export function WaitingList(props: WaitingListProps) {
  const { waiting, accounts, connections, onOpenListings } = props;
  const { rows, total, totals, coverage, reading } = waiting;
  const [checking, setChecking] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const owners = [...new Set(rows.map(({ accountId }) => accountId))];
  const [sole = null] = owners.length === 1 ? owners : [];
  const elsewhere = isBeyondView(owners, accounts) ? { accountId: sole } : {};
  const toSignIn = connections
    .filter(({ steam }) => steam.kind !== 'authenticated')
    .filter(({ accountId }) => rows.some((row) => isSaleOf(row, accountId)))
    .map((connection) => ownerName(connection, accounts));
  const floor = floorSentence(coverage, (walk) => ownerName(walk, accounts));

  // The list itself changes when the fresh walks send their notices.
  async function checkAgain() {
    setError(null);
    setChecking(true);
    const everyone = accounts.map(({ accountId }) => accountId);
    await engine.refreshNow(everyone).catch((failure) => setError(sentenceOf(failure)));
    setChecking(false);
  }

  return (
    <>
      {error && <Alert>{error}</Alert>}
      <Unanswered reading={reading} loading="Reading what waits on you…" />
      {rows.length > 0 && (
        <Notice tone="warn" title={waitingNoticeTitle(rows)}>
          {waitingNotice(rows).join(' ')}
          {toSignIn.length > 0 && ` Sign ${listed(toSignIn)} in to Steam to deliver here.`}
        </Notice>
      )}
      {rows.length === 0 && reading.kind === 'answered' && (
        <Empty
          icon="check-circle"
          title="Nothing is waiting on you"
          hint={
            coverage.some(({ observedAt }) => observedAt === null) && (
              <Caption tone="warn" icon="alert-triangle">
                Not every surface has been walked yet
              </Caption>
            )
          }
        />
      )}
      {grouped(rows, (row) => row.accountId).map(([accountId, owed]) => {
        const name = ownerName({ accountId }, accounts);
        return (
          <section key={accountId} className="command" aria-label={name}>
            {accounts.length > 1 && (
              <header>
                <OwnerAvatar of={{ accountId }} accounts={accounts} size={16} />
                <span className="title">{name}</span>
                <span className="hint">
                  {(totals.get(accountId) ?? owed.length).toLocaleString()}
                </span>
              </header>
            )}
            {owed.map((row) => (
              <WaitingLine key={`${row.kind} ${row.id}`} row={row} />
            ))}
          </section>
        );
      })}
      {total > rows.length && (
        <Caption tone="quiet">
          {`${plural(total - rows.length, 'more listing')} not shown here.`}
        </Caption>
      )}
      {floor && (
        <Caption tone="warn" icon="alert-triangle">
          {floor}
        </Caption>
      )}
      <div className="work-tools">
        <Button size="sm" icon="refresh" loading={checking} onClick={checkAgain}>
          Check again
        </Button>
        {onOpenListings && (
          <Button size="sm" variant="ghost" icon="layers" onClick={() => onOpenListings(elsewhere)}>
            Open Listings
          </Button>
        )}
      </div>
    </>
  );
}

const isSaleOf = (row: OwedRow, accountId: string) => row.accountId === accountId && isSale(row);

function WaitingLine({ row }: { row: OwedRow }) {
  const overdue = isOverdue(row);
  const badge = waitingBadge(row, overdue);
  const { name, times, more } = waitingTitle(row);
  const terms = priceChangeTerms(row);
  const figure = figureOf(row);
  const deadline = deadlineOf(row);
  return (
    <div className="work-line" data-overdue={overdue || undefined}>
      <Thumbnail url={row.imageUrl} name={name} size={32} />
      <div>
        <div className="name cut">
          {name}
          {times}
          {more && <span className="quiet">{more}</span>}
        </div>
        <div className="meta">
          {row.kind === 'TRADE_OFFER' ? (
            <Icon name="arrow-left-right" size={11} />
          ) : (
            <VenueMark venue={row.kind === 'CSFLOAT_SALE' ? 'csfloat' : 'steam'} size={11} />
          )}{' '}
          {waitingKindLabel(row.kind)} · waiting{' '}
          {row.waitingSince
            ? formatRelative(row.waitingSince)
            : 'since a walk that did not date it'}
          {figure && ` · ${figure}`}
          {terms?.prices && (
            <>
              {' · '}
              <Tip content={terms.title}>{terms.prices}</Tip>
            </>
          )}
          {deadline && (
            <>
              {' · '}
              <span className="unbroken">
                <Icon name="clock" size={11} /> {deadline}
              </span>
            </>
          )}
        </div>
      </div>
      <Badge tone={overdue || row.wants !== 'confirm' ? 'warn' : 'accent'} icon={badge.icon}>
        {badge.label}
      </Badge>
    </div>
  );
}

function figureOf({ kind, receiveCents, buyerPriceCents, currency }: OwedRow): string | null {
  if (kind === 'CSFLOAT_SALE' && buyerPriceCents !== null) {
    return `for ${formatAmount(buyerPriceCents, currency)}`;
  }
  if (kind === 'SELL_LISTING' && receiveCents !== null) {
    return `you receive ${formatAmount(receiveCents, currency)}`;
  }
  return kind === 'BUY_ORDER' && buyerPriceCents !== null
    ? `up to ${formatAmount(buyerPriceCents, currency)} each`
    : null;
}
