import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { type GlyphName, Icon, Spinner } from '../kit/icon.tsx';
import { Skeleton } from '../kit/marks.tsx';
import { Empty, Notice, Panel } from '../kit/panels.tsx';
import { Tip } from '../kit/tip.tsx';
import { useIsEngineGone } from '../lib/engine-state.ts';
import { type Freshness, freshness } from '../lib/time/format.ts';
import { AllocationBar, AllocationLegend } from './allocation.tsx';
import { Amounts, MoneyFigures, Notes } from './figure-card.tsx';
import { type Chip, chipsOf, heroOf, pricesEvidence } from './hero.ts';
import { pricingProgress, stoppedSentence } from './pricing-words.ts';
import type { HoldingsTotals } from './totals.ts';
import type { ValuationState } from './use-valuation.ts';

const COUNTED =
  "Every wallet, spendable and pending, plus every item at the midpoint of Steam's lowest ask and highest bid. A listed item is counted once, as an item; buy orders are inside the Steam wallet already. The float value, each skin at its own float, is under Inventory value and is not in this figure.";

interface HoldingsPanelProps {
  holdings: readonly AccountHoldings[];
  totals: HoldingsTotals;
  scope: string | null;
  state: ValuationState;
  now: number;
}

/** What the accounts hold in one figure, and how sure that figure is. */
export function HoldingsPanel({ holdings, totals, scope, state, now }: HoldingsPanelProps) {
  const answer = state.valuation;
  if (holdings.length === 0) {
    // After an answer the rows are only on their way.
    const isReading = state.loading || answer !== null;
    return (
      <Panel>
        {state.error === null ? (
          <Empty icon="wallet" title={isReading ? 'Reading…' : 'Nothing observed yet'} />
        ) : (
          <Notice role="status" tone="error" title={state.error} />
        )}
      </Panel>
    );
  }
  const hero = answer && heroOf(answer);
  const only = holdings.find(({ accountId }) => accountId === scope);
  const shownIn = answer?.valuation?.fx
    ? ` Shown in ${answer.base}; other currencies are converted at Kestrova's daily rate, and Steam converts at its own.`
    : '';
  const allocation = answer &&
    hero?.bar && { segments: hero.bar, currency: answer.base, pricing: !answer.valued };
  return (
    <Panel className="holdings">
      <div className="top">
        <div className="headline">
          <div className="label">
            <h2>{only ? `${only.accountName}'s holdings` : 'Total holdings'}</h2>
            <Tip wide label="What total holdings counts" content={COUNTED + shownIn} />
          </div>
          {answer && hero?.figures ? (
            <div className="figure-hero" data-partial={answer.gaps.length > 0 || undefined}>
              <MoneyFigures figures={hero.figures} inline />
            </div>
          ) : (
            <div className="figure-hero" role="status" aria-label="Pricing">
              <Skeleton width={240} height={32} />
            </div>
          )}
          {hero?.natives && <Natives line={hero.natives} notes={hero.notes} />}
          <Certainty state={state} />
        </div>
        <Sources state={state} totals={totals} now={now} />
      </div>
      {allocation && <AllocationBar {...allocation} />}
      {allocation && <AllocationLegend {...allocation} foreign={hero?.foreign === true} />}
    </Panel>
  );
}

function Natives({ line, notes }: { line: string; notes: readonly string[] }) {
  const origin = notes.length > 0 ? <Notes notes={notes} /> : 'Each part as its venue named it.';
  return (
    <div className="hint">
      <Tip wide content={origin}>
        <Amounts line={line} />
      </Tip>
    </div>
  );
}

function Certainty({ state: { valuation: answer, error } }: Pick<HoldingsPanelProps, 'state'>) {
  const isEngineGone = useIsEngineGone();
  return (
    <>
      {error !== null && !isEngineGone && <Notice role="status" tone="error" title={error} />}
      {!answer?.valued && error === null && (
        <span className="caption">
          <Spinner size={12} label="Pricing" />
          {answer ? pricingProgress(answer) : 'Reading…'}
        </span>
      )}
      {answer?.valued && (
        <div className="holdings-chips">
          {chipsOf(answer).map((chip) => (
            <HoldingsChip key={chip.text} {...chip} />
          ))}
        </div>
      )}
      {answer && !answer.valued && answer.fill === 'stopped' && (
        <Notice role="status" tone="warn" title={stoppedSentence(answer)} />
      )}
    </>
  );
}

function HoldingsChip({ text, tip, icon, tone }: Chip) {
  return (
    <Tip content={tip}>
      <span className="badge" data-shape="state" data-tone={tone && 'negative'}>
        <Icon name={icon} size={12} />
        {text}
      </span>
    </Tip>
  );
}

function Sources({ state, totals, now }: Pick<HoldingsPanelProps, 'state' | 'totals' | 'now'>) {
  const { market, inventory, gaps, csfloat } = totals;
  return (
    <dl className="evidence">
      <Evidence icon="activity" label="Prices" {...pricesEvidence(state, now)} />
      <Evidence
        icon="store"
        label="Market"
        age={freshness(market.observedAt, now)}
        partial={gaps.some(({ kind }) => kind === 'market' || kind === 'wallet')}
        tip="The last walk of the Steam market: wallet, listings and buy orders."
      />
      <Evidence
        icon="package"
        label="Inventory"
        age={freshness(inventory.observedAt, now)}
        partial={!inventory.settled}
        tip="The last read of the inventory and storage units."
      />
      {csfloat.accounts > 0 && (
        <Evidence
          icon="wallet"
          label="CSFloat"
          age={freshness(csfloat.observedAt, now)}
          tip="The last read of the CSFloat balance."
        />
      )}
    </dl>
  );
}

interface EvidenceProps {
  icon: GlyphName;
  label: string;
  age: Freshness;
  partial?: boolean;
  tip: string;
}

function Evidence({ icon, label, age, partial, tip }: EvidenceProps) {
  return (
    <>
      <dt>
        <Icon name={icon} size={12} />
        {label}
      </dt>
      <dd data-age={age.tone}>
        <Tip content={tip}>{partial ? `${age.label} · partial` : age.label}</Tip>
      </dd>
    </>
  );
}
