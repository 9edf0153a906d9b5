import type { ReactNode } from 'react';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import { MARKETPLACE_FEES } from '#shared/money/fees.ts';
import { type GlyphName, Icon } from '../../kit/icon.tsx';
import { VenueMark } from '../../kit/logos.tsx';
import type { Tone } from '../../kit/marks.tsx';
import { MARKETPLACES, VENUE_NAME, type VenueId } from '../../lib/marketplaces.ts';
import { useInBase } from '../../lib/money/currency.ts';
import {
  conversionNote,
  formatAmount,
  formatConverted,
  formatTick,
  HOW_TO_WRITE_A_PRICE,
} from '../../lib/money/format.ts';
import { plural } from '../../lib/words/text.ts';
import type { PriceBasis, PricingNote, PricingResult, Total } from './pricing.ts';

const labelOf = (venue: VenueId) => MARKETPLACE_FEES[venue].label;

interface PriceFieldsProps {
  /** What is priced: an item's name, or "every row". */
  subject: string;
  venue: VenueId;
  currency: number | null;
  priced: PricingResult;
  onChange: (text: string, basis: PriceBasis) => void;
}

/** Both sides of a price. Either may be typed, and the other follows from the venue's fees. */
export function PriceFields({ subject, venue, currency, priced, onChange }: PriceFieldsProps) {
  const { quote, basis, note } = priced;
  const texts = { receive: priced.receiveText, buyer: priced.buyerText };
  const feeCents = quote ? quote.buyerCents - quote.receiveCents : 0;
  const fees = quote?.fees.map(({ name, cents }) => `${name} ${formatAmount(cents, currency)}`);
  const inBase = useInBase(quote?.receiveCents, currency);
  const isInvalid = (side: PriceBasis) => side === basis && !quote && texts[side].trim() !== '';
  const field = (side: PriceBasis, label: string, fee?: ReactNode) => (
    <div>
      <span className="label">
        {label}
        {isInvalid(side) && (
          <span data-tone="error" title={HOW_TO_WRITE_A_PRICE}>
            such as 12.50
          </span>
        )}
        {fee}
      </span>
      <MoneyInput
        label={`${label} for ${subject}`}
        currency={currency}
        value={texts[side]}
        derived={side !== basis}
        invalid={isInvalid(side)}
        title={side === basis && note?.short ? note.text : undefined}
        onChange={(text) => onChange(text, side)}
      />
    </div>
  );
  return (
    <div className="price-fields">
      {inBase && (
        <span className="in-base" title={conversionNote(inBase)}>
          you receive {formatConverted(inBase)}
        </span>
      )}
      {field('receive', 'You receive')}
      {field(
        'buyer',
        'Buyer pays',
        feeCents > 0 && (
          <span title={`${labelOf(venue)}: ${fees?.join(' + ')}`}>
            +{formatTick(feeCents, currency)}
          </span>
        ),
      )}
    </div>
  );
}

interface MoneyInputProps {
  label: string;
  currency: number | null;
  value: string;
  /** It follows from the other side. */
  derived: boolean;
  invalid: boolean;
  /** What the chip beside it says in full, since no key reaches a chip. */
  title: string | undefined;
  onChange: (text: string) => void;
}

function MoneyInput(props: MoneyInputProps) {
  const { label, currency, value, derived, invalid, title, onChange } = props;
  return (
    <label className="input" data-derived={derived || undefined}>
      <span className="currency">{currencyCodeOf(currency) || '¤'}</span>
      <input
        inputMode="decimal"
        autoComplete="off"
        spellCheck={false}
        aria-label={label}
        aria-invalid={invalid || undefined}
        title={title}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  );
}

interface VenueChoiceProps {
  label: string;
  value: VenueId;
  venues: readonly VenueId[];
  unavailable?: Partial<Record<VenueId, string>>;
  onChange: (venue: VenueId) => void;
}

export function VenueChoice({ label, value, venues, unavailable, onChange }: VenueChoiceProps) {
  const offered = MARKETPLACES.filter(({ id }) => venues.includes(id) || unavailable?.[id]);
  if (offered.length < 2) {
    return (
      <span className="venue-fixed">
        <VenueMark venue={value} />
      </span>
    );
  }
  return (
    <div className="venue-choice" role="radiogroup" aria-label={label}>
      {offered.map(({ id }) => {
        const isOpen = venues.includes(id);
        return (
          // biome-ignore lint/a11y/useSemanticElements: an arrow key would send the row elsewhere.
          <button
            key={id}
            type="button"
            role="radio"
            aria-checked={id === value}
            aria-label={labelOf(id)}
            title={isOpen ? labelOf(id) : `${VENUE_NAME[id]}: ${unavailable?.[id]}`}
            disabled={!isOpen}
            onClick={() => onChange(id)}
          >
            <VenueMark venue={id} decorative />
          </button>
        );
      })}
    </div>
  );
}

/** What the seller receives, an arrow, and what the buyer pays. */
export function BothSides({ total, currency }: { total: Total; currency: number | null }) {
  return (
    <>
      <b>{formatTick(total.receiveCents, currency)}</b>→
      <b>{formatTick(total.buyerCents, currency)}</b>
      <span className="code">{currencyCodeOf(currency)}</span>
    </>
  );
}

interface TallyProps {
  venue: VenueId;
  count: number;
  total: Total;
  currency: number | null;
  noun: string;
}

export function Tally({ venue, count, total, currency, noun }: TallyProps) {
  const receive = formatAmount(total.receiveCents, currency);
  const buyer = formatAmount(total.buyerCents, currency);
  const title = `${plural(count, noun)} to ${labelOf(venue)}, before anything is listed: you receive ${receive} in all, buyers pay ${buyer}`;
  return (
    <span className="tally" title={title}>
      <VenueMark venue={venue} title={title} />
      {count.toLocaleString()}
      <BothSides total={total} currency={currency} />
    </span>
  );
}

interface ChipProps {
  icon: GlyphName;
  /** The hover text. */
  text: string;
  tone?: Tone;
  children: ReactNode;
}

export function Chip({ icon, text, tone, children }: ChipProps) {
  return (
    <span className="badge" data-tone={tone} title={text}>
      <Icon name={icon} size={11} />
      {children}
    </span>
  );
}

export function NoteChips({ note }: { note: PricingNote | null }) {
  if (!note?.short) return null;
  return (
    <Chip icon={note.tone === 'warn' ? 'alert-circle' : 'info'} tone={note.tone} text={note.text}>
      {note.short}
    </Chip>
  );
}
