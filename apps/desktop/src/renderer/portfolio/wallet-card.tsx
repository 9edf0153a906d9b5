import type { ReactNode } from 'react';
import { VenueMark } from '../kit/logos.tsx';
import { Tip } from '../kit/tip.tsx';
import type { VenueId } from '../lib/marketplaces.ts';
import type { Freshness } from '../lib/time/format.ts';
import { colourOf, SegmentDot } from './allocation.tsx';
import { CardValue } from './figure-card.tsx';
import type { ShownValue } from './figures.ts';
import { shareOfTotal } from './segments.ts';

const COLOURS = { steam: '--kv-hold-wallet', csfloat: '--kv-hold-csfloat' };

/** In the base currency; none where there is no rate. */
interface Share {
  spendable: number | null;
  pending: number | null;
}

interface WalletCardProps {
  venue: VenueId;
  title: string;
  available: ShownValue | null;
  pending: ShownValue | null;
  share: Share;
  age: Freshness;
  /** The venue's money was read at all; otherwise `unknown` stands in the figures' place. */
  known: boolean;
  unknown: string;
  /** What helps against that. */
  remedy?: ReactNode;
  tip: string;
  pendingTip: string;
  extra?: ReactNode;
}

export function WalletCard(props: WalletCardProps) {
  const { venue, title, age, known } = props;
  return (
    <section
      className="figure-card"
      aria-label={title}
      style={known ? colourOf(COLOURS[venue]) : undefined}
    >
      <header>
        <VenueMark venue={venue} size={16} decorative />
        {title}
        <Tip label={`About the ${title.toLowerCase()}`} content={props.tip} />
        {known && <span data-age={age.tone}>{age.label}</span>}
      </header>
      {known ? (
        <>
          <div className="wallet-figures">
            <div>
              <div className="hint">Spendable</div>
              <CardValue value={props.available} />
            </div>
            <div>
              <div className="hint">
                <Tip content={props.pendingTip}>
                  <SegmentDot variable={COLOURS[venue]} pending /> Pending
                </Tip>
              </div>
              <CardValue value={props.pending} />
            </div>
          </div>
          <PendingMeter {...props.share} />
          {props.extra}
        </>
      ) : (
        <div className="wallet-unknown">
          <p className="quiet">{props.unknown}</p>
          {props.remedy}
        </div>
      )}
    </section>
  );
}

function PendingMeter({ spendable, pending }: Share) {
  if (spendable === null || pending === null || spendable + pending <= 0) return null;
  const percent = shareOfTotal(pending, spendable + pending);
  return (
    <div className="pending-meter" role="img" aria-label={`${Math.round(percent)}% pending`}>
      <i style={{ flexBasis: `${100 - percent}%` }} />
      <i data-pending style={{ flexBasis: `${percent}%` }} />
    </div>
  );
}
