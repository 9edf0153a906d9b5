import type { ReactNode } from 'react';
import type { AccessoryChoice } from '#shared/answers/catalogue.ts';
import type { NamedConstraint } from '#shared/answers/named.ts';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import {
  charmOf,
  FILTER_FIELDS,
  floatText,
  rangeText,
  stickerOf,
  tierSpan,
  withoutPrefix,
} from './filter-words.ts';
import type { BuyOrderBookRow } from './order.ts';

const LIST_SHOWN = 12;

type Venue = BuyOrderBookRow['venue'];

const VENUE_FILTERS: Record<Venue, readonly NamedConstraint['kind'][]> = {
  STEAM: [],
  CSFLOAT: [...FILTER_FIELDS, 'unrecognised'],
};

interface FilterPiece {
  key: string;
  label: string;
  body: ReactNode;
  tone?: 'warn';
}

function filterPieces(venue: Venue, filters: readonly NamedConstraint[]): FilterPiece[] {
  const drawn = VENUE_FILTERS[venue];
  const value = 'a filter this window does not draw for this venue';
  return [
    ...drawn.flatMap((kind) => filters.filter((filter) => filter.kind === kind)),
    ...filters
      .filter(({ kind }) => !drawn.includes(kind))
      .map(({ kind: key }) => ({ kind: 'unrecognised' as const, key, value })),
  ].map(pieceOf);
}

function pieceOf(filter: NamedConstraint): FilterPiece {
  const key = filter.kind;
  const labelled = (word: string, { length }: readonly unknown[]) =>
    length === 1 ? word : `${word}s`;
  switch (filter.kind) {
    case 'float':
      return { key, label: 'Float', body: <FloatRangePart min={filter.min} max={filter.max} /> };
    case 'pattern':
      return {
        key,
        label: labelled('Pattern', filter.seeds),
        body: <NumberListPart values={filter.seeds} />,
      };
    case 'stickers': {
      const items = filter.stickers.map((sticker) => ({
        ...stickerOf(sticker),
        ...(sticker.slot !== null && { detail: `slot ${sticker.slot + 1}` }),
      }));
      const body = <AccessoryListPart word="Sticker" items={items} />;
      return { key, label: labelled('Sticker', items), body };
    }
    case 'charms':
      return {
        key,
        label: labelled('Charm', filter.charms),
        body: <AccessoryListPart word="Charm" items={filter.charms.map(charmOf)} />,
      };
    case 'charm-pattern':
      return { key, label: 'Charm pattern', body: rangeText(filter.min, filter.max) };
    case 'unrecognised':
      return {
        key: `${key}:${filter.key}`,
        label: 'Not readable here',
        body: <span className="mono">{`${filter.key}: ${filter.value}`}</span>,
        tone: 'warn',
      };
  }
}

interface BuyOrderFiltersProps {
  venue: Venue;
  filters: readonly NamedConstraint[] | null;
  note?: string;
}

/** What an order asks of the units it takes, beyond their name. */
export function BuyOrderFilters({ venue, filters, note }: BuyOrderFiltersProps) {
  if (filters === null) return <div className="hint">Filters not reported by the venue</div>;
  const pieces = filterPieces(venue, filters);
  if (pieces.length === 0) return null;
  return (
    <>
      <dl className="order-filters">
        {pieces.map(({ key, label, body, tone }) => (
          <div key={key} data-kind={key.split(':')[0]} data-tone={tone}>
            <dt>{label}</dt>
            <dd>{body}</dd>
          </div>
        ))}
      </dl>
      {note && <div className="hint">{note}</div>}
    </>
  );
}

function FloatRangePart({ min, max }: { min: number | null; max: number | null }) {
  const [low, high] = [min ?? 0, max ?? 1];
  const marked = { left: `${low * 100}%`, width: `${Math.max(1, (high - low) * 100)}%` };
  return (
    <>
      <span className="wear-bar">
        <b style={marked} />
      </span>
      <span>{`${floatText(low)} – ${floatText(high)}`}</span>
      <span className="hint">{tierSpan(low, high)}</span>
    </>
  );
}

function NumberListPart({ values }: { values: readonly number[] }) {
  const tokens = [...new Set(values)].map((value) => `#${value}`);
  const more = tokens.length - LIST_SHOWN;
  return (
    <span className="tokens" title={more > 0 ? tokens.join(', ') : undefined}>
      {tokens.slice(0, LIST_SHOWN).map((token) => (
        <span key={token} className="badge">
          {token}
        </span>
      ))}
      {more > 0 && <span className="hint">{`+${more} more`}</span>}
    </span>
  );
}

interface AccessoryListPartProps {
  word: 'Sticker' | 'Charm';
  items: readonly (AccessoryChoice & { detail?: string })[];
}

function AccessoryListPart({ word, items }: AccessoryListPartProps) {
  return items.map(({ name: whole, imageUrl, detail }, position) => {
    const name = withoutPrefix(whole, word);
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: the same sticker may be asked for twice
      <span key={position} className="tokens" title={detail ? `${name} · ${detail}` : name}>
        <Thumbnail url={imageUrl} name="" size={22} />
        {name}
        {detail && <span className="hint">{detail}</span>}
      </span>
    );
  });
}
