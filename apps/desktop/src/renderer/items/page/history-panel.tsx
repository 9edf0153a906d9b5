import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { Skeleton } from '../../kit/marks.tsx';
import { Empty, Notice, Panel, PanelHeader } from '../../kit/panels.tsx';
import { Tip } from '../../kit/tip.tsx';
import { Pill, Segmented } from '../../kit/toggles.tsx';
import { formatAmount, formatTick, writtenStepCents } from '../../lib/money/format.ts';
import { freshness } from '../../lib/time/format.ts';
import { PriceChart } from '../charts/price-chart.tsx';
import { ChartSkeleton } from './chart-skeleton.tsx';
import { bookSeries, SPANS, type Span, salesSeries } from './history-series.ts';
import { answerOf, type HistoryState, type PageState } from './reads.ts';

const SOURCES = [
  { id: 'sales', label: 'Sales' },
  { id: 'book', label: 'Book' },
] as const;

const WORDS = {
  sales: { chart: 'Median Steam sale price', tooFew: 'Not enough sales in this span' },
  book: { chart: 'Lowest ask and highest bid by day', tooFew: 'Not enough days in this span' },
};

export function PriceHistoryPanel({ history, page }: { history: HistoryState; page: PageState }) {
  const [span, setSpan] = useState<Span>('90d');
  const [source, setSource] = useState<keyof typeof WORDS>('sales');
  const sales = answerOf(history);
  const { book, daily = [] } = answerOf(page) ?? {};
  // The days came with the page; a later book may be in another currency than they are.
  const hasDays = daily.length >= 2 && daily[0]?.currency === book?.currency;
  const days = source === 'book' && hasDays ? daily : null;
  const mode = days ? 'book' : 'sales';
  const currency = (days ? book : sales)?.currency;

  const drawn = useMemo(
    () => (days ? bookSeries(days, span) : sales && salesSeries(sales.points, span)),
    [days, sales, span],
  );
  const formatAxis = useCallback(
    (cents: number) => formatTick(Math.round(cents), currency),
    [currency],
  );

  function subtitle(): ReactNode {
    if (!drawn) return history.state === 'loading' && <Skeleton width={120} height={12} />;
    const about = days
      ? 'Top of the order book on each day this desktop read it'
      : `Median Steam sale per day; fetched ${freshness(sales?.fetchedAt).label}`;
    return <Tip content={about}>{`${currencyCodeOf(currency)} · ${drawn.summary}`}</Tip>;
  }

  function body(): ReactNode {
    if (!drawn) {
      if (history.state === 'loading') return <ChartSkeleton />;
      if (history.state === 'failed') return <Notice tone="error" title={history.error} />;
      return <Empty icon="trending-up" title="No history yet" />;
    }
    if (!drawn.series.some(({ points }) => points.length >= 2)) {
      return <Empty icon="trending-up" title={WORDS[mode].tooFew} />;
    }
    return (
      <PriceChart
        series={drawn.series}
        formatY={(cents) => formatAmount(Math.round(cents), currency)}
        formatTick={formatAxis}
        step={writtenStepCents(currency)}
        ariaLabel={`${WORDS[mode].chart} over ${span}`}
      />
    );
  }

  return (
    <Panel className="history-panel">
      <PanelHeader
        title="Price history"
        icon="trending-up"
        subtitle={subtitle()}
        actions={
          <>
            {hasDays && (
              <Segmented label="Source" value={mode} options={SOURCES} onChange={setSource} />
            )}
            <fieldset className="chart-choices" aria-label="Span">
              {(Object.keys(SPANS) as Span[]).map((id) => (
                <Pill key={id} selected={id === span} disabled={!drawn} onClick={() => setSpan(id)}>
                  {id}
                </Pill>
              ))}
            </fieldset>
          </>
        }
      />
      {body()}
    </Panel>
  );
}
