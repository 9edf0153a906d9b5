import type { ComponentProps } from 'react';
import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { grouped } from '../../lib/grouped.ts';
import { MARKETPLACES } from '../../lib/marketplaces.ts';
import { useStore } from '../../lib/store.ts';
import { plural } from '../../lib/words/text.ts';
import { Tally } from './controls.tsx';
import type { DockCounts } from './counts.ts';
import type { ListingIntent } from './intents.ts';
import { isPricing, type MarketPricing } from './market-pricing.ts';
import { tally } from './pricing.ts';

interface DockFootProps {
  intent: ListingIntent;
  counts: DockCounts;
  /** Rows at far less than Steam's buyers bid. */
  farBelow: number;
  /** Priced rows whose bids on Steam are not known yet. */
  uncompared: number;
  reading: MarketPricing['reading'];
  onSend: () => void;
}

/** What one press would send. Each currency has a total of its own. */
export function DockFoot({
  intent: { verb, noun },
  counts,
  farBelow,
  uncompared,
  reading,
  onSend,
}: DockFootProps) {
  const { sendable, priceRows, unpriced } = counts;
  const toStrategies = sendable.length - priceRows.length;
  return (
    <footer>
      <div className="totals">
        {MARKETPLACES.flatMap(({ id: venue }) =>
          grouped(
            priceRows.filter(({ row }) => row.venue === venue),
            ({ currency }) => currency,
          ).map(([currency, rows]) => (
            <Tally
              key={`${venue} ${currency}`}
              venue={venue}
              count={rows.length}
              total={tally(
                rows.map(({ row }) => row),
                currency,
              )}
              currency={currency}
              noun={noun}
            />
          )),
        )}
        {toStrategies > 0 && (
          <span
            title={`${plural(toStrategies, noun)} handed to a listing strategy, or let go by one: no price of theirs is sent from here`}
          >
            <Caption icon="route">{toStrategies.toLocaleString()} to strategies</Caption>
          </span>
        )}
        {farBelow > 0 && (
          <span
            title={`${plural(farBelow, noun)} at no more than a quarter of what Steam's buyers bid`}
          >
            <Caption icon="alert-circle" tone="warn">
              {farBelow.toLocaleString()} far below bids
            </Caption>
          </span>
        )}
        {uncompared > 0 && (
          <span
            title={`${plural(uncompared, noun)} with a price that could not be compared with what Steam's buyers bid`}
          >
            <Caption icon="hourglass">
              {uncompared.toLocaleString()} without a Steam book yet
            </Caption>
          </span>
        )}
        {unpriced > 0 && (
          <span title={`${plural(unpriced, noun)} without a price`}>
            <Caption icon="alert-circle" tone="warn">
              {unpriced.toLocaleString()} unpriced
            </Caption>
          </span>
        )}
      </div>
      <SendAll reading={reading} disabled={sendable.length === 0} onClick={onSend}>
        {verb} all {plural(sendable.length, noun)}
      </SendAll>
    </footer>
  );
}

function SendAll({
  reading,
  disabled,
  ...rest
}: ComponentProps<typeof Button> & Pick<MarketPricing, 'reading'>) {
  const isHeld = isPricing(useStore(reading));
  return <Button {...rest} variant="primary" icon="tag" disabled={isHeld || disabled} />;
}
