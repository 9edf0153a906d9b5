import { Select } from '../../kit/fields.tsx';
import { Caption } from '../../kit/marks.tsx';
import { Tip } from '../../kit/tip.tsx';
import { VENUE_NAME, type VenueId } from '../../lib/marketplaces.ts';
import { formatAmount, formatTick } from '../../lib/money/format.ts';
import type { CurrentStrategy, RowStrategy, StrategyOption, StrategyPreview } from './hand-over.ts';
import type { WorkspaceRow } from './staged-row.ts';
import { type BulkListingStrategy, listsOn } from './staging.ts';

const NO_STRATEGY = '';
const KEEP_STRATEGY = '\0keep';

interface Choice {
  value: string;
  label: string;
  disabled?: boolean;
}

interface Offer {
  options: readonly StrategyOption[];
  current?: CurrentStrategy;
  /** Of the row that chooses. */
  venue?: VenueId;
  /** Offers to leave every row its own. */
  keep?: boolean;
}

export function strategyChoices({ options, current, venue, keep }: Offer): Choice[] {
  const choices: Choice[] = keep ? [{ value: KEEP_STRATEGY, label: "Each row's own" }] : [];
  choices.push({ value: NO_STRATEGY, label: 'None: the price typed, by hand' });
  if (current?.assigned && current.fallback) {
    choices.push({ value: current.fallback.id, label: current.fallback.label });
  }
  if (current && !(current.assigned && options.some(({ id }) => id === current.id))) {
    choices.push({ value: current.id, label: `${current.label} (now)` });
  }
  for (const option of options) {
    // A default strategy that is on offer too stands above already.
    if (choices.some(({ value }) => value === option.id)) continue;
    const disabled = venue !== undefined && !listsOn(option, venue);
    const now = option.id === current?.id ? ' (now)' : '';
    const only = disabled ? ` (${option.venues.map((id) => VENUE_NAME[id]).join(', ')} only)` : '';
    choices.push({ value: option.id, label: option.label + now + only, disabled });
  }
  return choices;
}

interface StrategySelectProps extends Offer {
  label: string;
  value: string;
  disabled?: boolean;
  onChange: (value: string) => void;
}

function StrategySelect({ label, value, disabled, onChange, ...offer }: StrategySelectProps) {
  return (
    <Select label={label} value={value} disabled={disabled} onChange={onChange}>
      {strategyChoices(offer).map((choice) => (
        <option key={choice.value} value={choice.value} disabled={choice.disabled}>
          {choice.label}
        </option>
      ))}
    </Select>
  );
}

interface RowStrategyLineProps {
  row: WorkspaceRow;
  strategy: RowStrategy;
  onChoose: (id: string | null) => void;
}

export function RowStrategyLine({ row, strategy, onChoose }: RowStrategyLineProps) {
  const { id, label, options, option, current, isReading } = strategy;
  const about = option?.title ?? (id === current?.id ? current.title : undefined);
  return (
    <div className="strategy-line">
      Listing strategy
      <StrategySelect
        label={`Listing strategy for ${row.entry.name}`}
        value={id ?? NO_STRATEGY}
        options={options}
        current={current}
        venue={row.venue}
        disabled={isReading}
        onChange={(value) => onChoose(value === NO_STRATEGY ? null : value)}
      />
      {about && <Tip label={`About ${label}`} content={about} />}
    </div>
  );
}

interface BulkStrategyLineProps {
  chosen: BulkListingStrategy | undefined;
  options: readonly StrategyOption[];
  onChoose: (strategy: BulkListingStrategy | undefined) => void;
}

export function BulkStrategyLine({ chosen, options, onChoose }: BulkStrategyLineProps) {
  function choose(value: string): void {
    if (value === KEEP_STRATEGY) onChoose(undefined);
    else if (value === NO_STRATEGY) onChoose({ id: null });
    else onChoose({ id: value, venues: options.find(({ id }) => id === value)?.venues });
  }
  return (
    <div className="strategy-line">
      Listing strategy
      <StrategySelect
        label="Listing strategy for every row"
        value={chosen ? (chosen.id ?? NO_STRATEGY) : KEEP_STRATEGY}
        options={options}
        keep
        onChange={choose}
      />
      <Tip
        label="How the listing strategy for every row works"
        content="Written on every row that has not chosen its own and whose marketplace the strategy lists on. None lists each row at the price typed, and nothing reprices it after. Apply to all writes it on every row."
      />
    </div>
  );
}

function previewWords(label: string, preview: StrategyPreview | undefined) {
  switch (preview?.state) {
    case undefined:
      return {
        text: `${label} sets the price`,
        tip: `${label} sets the price, and changes it as it reprices.`,
      };
    case 'reading':
      return { text: 'Reading its price…', tip: `Reading what ${label} would list it at now.` };
    case 'priced': {
      const { buyerCents: buyer, receiveCents: receive, currency } = preview;
      const gets = receive === null ? '' : ` · you get ${formatTick(receive, currency)}`;
      const pays = receive === null ? '' : `, which pays you ${formatAmount(receive, currency)}`;
      return {
        text: `Lists at ${buyer === null ? '—' : formatTick(buyer, currency)}${gets}`,
        tip: `${label} would list it now with the buyer paying ${formatAmount(buyer, currency)}${pays}. It changes the price as it reprices.`,
      };
    }
    case 'waiting':
      return {
        text: `Waits: ${preview.why}`,
        tip: `${label} would not list it yet: ${preview.why}. It lists it once it can.`,
        tone: 'warn' as const,
      };
    case 'failed':
      return {
        text: 'Its price could not be read',
        tip: `What ${label} would list it at could not be read: ${preview.why}`,
        tone: 'warn' as const,
      };
  }
}

/** Stands in the place of the price fields of a row whose strategy sets the price. */
export function StrategyPrice({ label, preview }: Pick<RowStrategy, 'label' | 'preview'>) {
  const { text, tip, tone } = previewWords(label, preview);
  return (
    <div className="strategy-price" title={tip}>
      <Caption icon="route" tone={tone}>
        {text}
      </Caption>
    </div>
  );
}
