/*
 * Renders record details to static markup and compares the text a reader would see. The table
 * covers single values, whose wording depends on the key as well as the value; the last test
 * covers whole records.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { formatDateTime } from '../../lib/time/format.ts';
import { DetailView, renderValue } from './detail-view.tsx';

/** What a person reads, without the markup around it. */
const textOf = (node: React.ReactNode) => renderToStaticMarkup(node).replace(/<[^>]*>/g, '|');

/**
 * The expected text comes from the same formatter, so the case does not depend on the machine's
 * time zone.
 */
const openedAt = '2026-01-02T09:00:00.000Z';

test.each([
  ['buyerPriceCents', 250, '2.50'],
  ['currency', 3, 'EUR'],
  ['quantity', 12500, (12500).toLocaleString()],
  ['filled', false, 'No'],
  ['note', '', '—'],
  ['state', 'ENDED_FILLED', 'Ended filled'],
  ['state', 'ENDED_2', 'ENDED_2'],
  ['letter', 'A', 'A'],
  ['location', 'CASKET', 'In storage'],
  ['paint_wear', 0.1131655, '0.11317'],
  ['day', '2026-01-02', '2026-01-02'],
  ['openedAt', openedAt, formatDateTime(openedAt)],
  ['seeds', [1, 2], '1, 2'],
  ['seeds', [], 'None'],
])('%s %o reads "%s"', (key, value, text) => {
  expect(textOf(renderValue(key, value))).toContain(text);
});

test('what only tells things apart is folded away, and at the top alone', () => {
  const steps = [
    { id: 's1', kind: 'LIST' },
    { id: 's2', kind: 'SEND', late: true },
  ];
  const text = textOf(
    <DetailView data={{ kind: 'x', id: 'o1', priceCents: 250, steps, inner: { assetId: 'a9' } }} />,
  );
  // Each tag has become a bar, so `\|+` lets any number of tags, but no text, stand between label
  // and value.
  expect(text).toMatch(/Price\|+2\.50/);
  expect(text).toMatch(/Kind.*List.*Send.*Technical details.*o1/);
  // The ids inside `steps` and `inner` are not shown at all, while the top-level `o1` appears
  // under the technical details.
  expect(text).not.toMatch(/Late|a9|s1/);
  expect(textOf(<DetailView data={{ paint_wear: 0.1, paintSeed: 7, casket_id: '4' }} />)).toMatch(
    /Float.*Pattern.*Technical details.*Storage unit/,
  );
  expect(textOf(<DetailView data={null} />)).toContain('Nothing recorded');
});
