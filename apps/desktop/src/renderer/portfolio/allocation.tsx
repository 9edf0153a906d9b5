import type { CSSProperties } from 'react';
import { Tip } from '../kit/tip.tsx';
import { formatAmount } from '../lib/money/format.ts';
import { MoneyFigures } from './figure-card.tsx';
import { figureText } from './figures.ts';
import {
  type HoldingsSegment,
  INVENTORY_SEGMENT,
  shareOfTotal,
  totalHoldingsCents,
} from './segments.ts';
import { percentText } from './slices.ts';

/** The share of the bar that stands for the inventory while it has no value yet, in percent. */
const PRICING_SHARE = 25;

export function colourOf(variable: string): CSSProperties {
  return { '--segment': `var(${variable})` } as CSSProperties;
}

export function SegmentDot({ variable, pending }: { variable: string; pending?: boolean }) {
  return (
    <i
      className="segment-dot"
      data-pending={pending || undefined}
      style={colourOf(variable)}
      aria-hidden="true"
    />
  );
}

interface AllocationProps {
  segments: readonly HoldingsSegment[];
  currency: string;
  pricing: boolean;
}

export function AllocationBar({ segments, currency, pricing }: AllocationProps) {
  const total = totalHoldingsCents(segments);
  const scale = pricing ? 1 - PRICING_SHARE / 100 : 1;
  return (
    <div
      className="allocation"
      role="img"
      aria-label={pricing ? 'Holdings allocation, inventory still pricing' : 'Holdings allocation'}
    >
      {segments
        .filter(({ cents }) => cents > 0)
        .map(({ key, label, variable, pending, cents }, index) => {
          const share = shareOfTotal(cents, total);
          const { text } = figureText({ cents, currency, approx: key === INVENTORY_SEGMENT.key });
          return (
            <i
              key={key}
              role="img"
              aria-label={`${label}: ${formatAmount(cents, currency)}`}
              title={`${label}: ${text} · ${percentText(share / 100)}`}
              data-pending={pending || undefined}
              style={{
                ...colourOf(variable),
                flexBasis: `${share * scale}%`,
                animationDelay: `${index * 60}ms`,
              }}
            />
          );
        })}
      {pricing && (
        <span
          className="skeleton"
          role="img"
          aria-label="Inventory: pricing"
          style={{ flexBasis: `${PRICING_SHARE}%` }}
        />
      )}
    </div>
  );
}

export function AllocationLegend(props: AllocationProps & { foreign: boolean }) {
  const { segments, currency, pricing, foreign } = props;
  const total = totalHoldingsCents(segments);
  return (
    <ul className="allocation-legend">
      {segments
        .filter(({ cents }) => cents > 0)
        .map(({ key, label, variable, pending, cents }) => {
          const approx = foreign || key === INVENTORY_SEGMENT.key;
          return (
            <li key={key}>
              <SegmentDot variable={variable} pending={pending} />
              <Tip content={`${percentText(shareOfTotal(cents, total) / 100)} of the total`}>
                {label}
              </Tip>
              <b>
                <MoneyFigures figures={[figureText({ cents, currency, approx })]} />
              </b>
            </li>
          );
        })}
      {pricing && (
        <li>
          <SegmentDot variable="--kv-border-strong" />
          {INVENTORY_SEGMENT.label}
          <span className="quiet">pricing…</span>
        </li>
      )}
      {!pricing && total === 0 && (
        <li>
          <span className="quiet">Nothing held yet</span>
        </li>
      )}
    </ul>
  );
}
