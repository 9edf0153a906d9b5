import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type {
  CurveDocument,
  CurveVenue,
  ItemVariantsAnswer,
  StoredCurve,
} from '#shared/answers/market-data.ts';
import { Empty, Notice, Panel, PanelHeader } from '../../kit/panels.tsx';
import { Tip } from '../../kit/tip.tsx';
import { Pill, Segmented } from '../../kit/toggles.tsx';
import { engine } from '../../lib/engine.ts';
import { MARKETPLACES, VENUE_NAME } from '../../lib/marketplaces.ts';
import { useCurrency } from '../../lib/money/currency.ts';
import { formatDateTime, freshness } from '../../lib/time/format.ts';
import { type StagedUnit, stagedMarks } from '../../markets/workspace/staged-units.ts';
import { FloatCurveChart } from '../charts/curve-chart.tsx';
import type { DocumentedWear, FloatRange, Layers } from '../charts/curve-layers.ts';
import { curveWears } from '../charts/wears.ts';
import { ChartSkeleton } from './chart-skeleton.tsx';
import { answerOf, type ItemReadState, LOADING, readState } from './reads.ts';

const LAYERS = [
  { id: 'fair', label: 'Fair' },
  { id: 'ask', label: 'Ask' },
  { id: 'bid', label: 'Bid' },
  { id: 'listings', label: 'Listings' },
] as const;

type CurveRead = ItemReadState<StoredCurve | null>;

/** Every wear with the read of its curve, which is asked for once, whatever the answer. */
function useCurves(name: string, variants: ItemVariantsAnswer | null, venue: CurveVenue) {
  const wanted = useMemo(
    () => curveWears(name, variants).map((wear) => ({ ...wear, key: `${venue}:${wear.name}` })),
    [name, variants, venue],
  );
  const [reads, setReads] = useState<ReadonlyMap<string, CurveRead>>(new Map());
  const asked = useRef(new Set<string>());
  useEffect(() => {
    for (const wear of wanted) {
      if (asked.current.has(wear.key)) continue;
      asked.current.add(wear.key);
      void readState(engine.itemCurve(wear.name, venue)).then((read) =>
        setReads((known) => new Map(known).set(wear.key, read)),
      );
    }
  }, [wanted, venue]);
  return useMemo(
    () =>
      wanted.map((wear) => {
        const read: CurveRead = reads.get(wear.key) ?? LOADING;
        return { ...wear, read, doc: answerOf(read)?.doc ?? null };
      }),
    [wanted, reads],
  );
}

function floatRangeOf(wears: DocumentedWear[], variants: ItemVariantsAnswer | null): FloatRange {
  const { minFloat: min = null, maxFloat: max = null } = variants ?? {};
  const published = wears.find(({ doc }) => doc?.floatRange)?.doc?.floatRange;
  return published ?? (min !== null && max !== null ? { min, max } : { min: 0, max: 1 });
}

interface CurvePanelProps {
  name: string;
  variants: ItemVariantsAnswer | null;
  staged: readonly StagedUnit[];
}

export function CurvePanel({ name, variants, staged }: CurvePanelProps) {
  const [venue, setVenue] = useState<CurveVenue>('steam');
  const [layers, setLayers] = useState<Layers>({
    fair: true,
    ask: false,
    bid: false,
    listings: true,
  });
  const [log, setLog] = useState(true);
  const { fx } = useCurrency();
  const wears = useCurves(name, variants, venue);
  const main = wears.find(({ current }) => current)?.doc ?? wears.find(({ doc }) => doc)?.doc;
  const range = useMemo(() => floatRangeOf(wears, variants), [wears, variants]);
  const marks = useMemo(
    () => (main ? stagedMarks(staged, name, main.currency, fx) : []),
    [staged, name, main, fx],
  );

  if (wears.length === 0) return null;
  return (
    <Panel className="curve-panel">
      <PanelHeader
        title="Float curve"
        icon="activity"
        subtitle={main && <Provenance doc={main} />}
        actions={
          <Segmented label="Venue" value={venue} options={MARKETPLACES} onChange={setVenue} />
        }
      />
      {main ? (
        <>
          <fieldset className="chart-choices" aria-label="Layers">
            {LAYERS.map(({ id, label }) => (
              <Pill
                key={id}
                selected={layers[id]}
                onClick={() => setLayers({ ...layers, [id]: !layers[id] })}
              >
                <i className="layer-key" data-layer={id} />
                {label}
              </Pill>
            ))}
            <Pill selected={log} onClick={() => setLog(!log)}>
              Log
            </Pill>
          </fieldset>
          <FloatCurveChart
            wears={wears}
            range={range}
            staged={marks}
            layers={layers}
            log={log}
            currency={main.currency}
            resetKey={`${name}:${venue}`}
          />
        </>
      ) : (
        <NoCurve reads={wears.map(({ read }) => read)} />
      )}
    </Panel>
  );
}

function Provenance({ doc: { currency, computedAt, venue } }: { doc: CurveDocument }): ReactNode {
  if (!computedAt) return currency;
  const about = `Computed ${formatDateTime(computedAt)} by Kestrova from ${VENUE_NAME[venue]} listings`;
  return <Tip content={about}>{`${currency} · ${freshness(computedAt).label}`}</Tip>;
}

function NoCurve({ reads }: { reads: readonly CurveRead[] }) {
  if (reads.some(({ state }) => state === 'loading')) return <ChartSkeleton height={300} />;
  const [first] = reads;
  return first?.state === 'failed' && reads.every(({ state }) => state === 'failed') ? (
    <Notice tone="error" title={first.error} />
  ) : (
    <Empty icon="activity" title="No curve published" />
  );
}
