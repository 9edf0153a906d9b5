import { useState } from 'react';
import { Tip } from '../kit/tip.tsx';
import { plural } from '../lib/words/text.ts';
import { SegmentDot } from './allocation.tsx';
import { MoneyFigures } from './figure-card.tsx';
import { estimate } from './figures.ts';
import { arcPath, type CategorySlice, percentText, slug } from './slices.ts';

const SIZE = 184;
const CENTRE = SIZE / 2;
const OUTER = 86;
const INNER = 56;
/** So many characters of the sum fit into the ring's hole at their usual size. */
const HOLE_CHARACTERS = 14;

interface CategoryPieProps {
  slices: readonly CategorySlice[];
  base: string;
  totalCents: number;
}

export function CategoryPie({ slices, base, totalCents }: CategoryPieProps) {
  const [litKey, light] = useState<string | null>(null);
  const lit = slices.find(({ key }) => key === litKey);
  const pointing = ({ key }: CategorySlice) => ({
    'data-dimmed': (lit && lit.key !== key) || undefined,
    onPointerEnter: () => light(key),
    onPointerLeave: () => light(null),
  });
  const shares = slices.map(({ label, share }) => `${label} ${percentText(share)}`);
  const sum = lit ? percentText(lit.share) : estimate(totalCents, base).text;
  return (
    <figure className="category-ring">
      <svg
        width={SIZE}
        height={SIZE}
        role="img"
        aria-label={`Inventory value by category: ${shares.join(', ')}`}
      >
        {slices.map((slice) => (
          <path
            key={slice.key}
            d={arcPath(CENTRE, CENTRE, OUTER, INNER, slice.start, slice.end)}
            fill={`var(${slice.variable})`}
            {...pointing(slice)}
          >
            <title>{`${slice.label}: ${estimate(slice.cents, base).text} · ${percentText(slice.share)}`}</title>
          </path>
        ))}
        <text
          className="sum"
          x={CENTRE}
          y={CENTRE - 3}
          fontSize={`${Math.min(1, HOLE_CHARACTERS / sum.length)}em`}
        >
          {sum}
        </text>
        <text x={CENTRE} y={CENTRE + 14}>
          {lit?.label ?? plural(slices.length, 'category', 'categories')}
        </text>
      </svg>
      <ul aria-label="Value by category">
        {slices.map((slice) => (
          <li
            key={slice.key}
            data-id={`portfolio-category-${slug(slice.key)}`}
            {...pointing(slice)}
          >
            <SegmentDot variable={slice.variable} />
            {slice.members.length > 0 ? (
              <Tip content={slice.members.join(', ')}>{slice.label}</Tip>
            ) : (
              <span className="cut">{slice.label}</span>
            )}
            <b>
              <MoneyFigures figures={[estimate(slice.cents, base)]} />
              {!slice.complete && <span className="no-rate"> · partly unconverted</span>}
            </b>
            <span className="hint">
              {plural(slice.units, 'unit')} · {percentText(slice.share)}
            </span>
          </li>
        ))}
      </ul>
    </figure>
  );
}
