import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import type { EvidenceStamp } from '#shared/answers/portfolio.ts';
import { holdings } from '../testing/fixtures.ts';
import { AccountsTable } from './accounts-table.tsx';

const observedAt = new Date().toISOString();

test.each<[string, EvidenceStamp, number, string]>([
  ['never read', { observedAt: null, settled: false }, 0, 'not read yet'],
  ['whose first read failed', { observedAt, settled: false }, 0, 'not read yet'],
  ['read half', { observedAt, settled: false }, 3, '3 listings'],
  ['without listings', { observedAt, settled: true }, 0, '0 listings'],
  ['whose last read failed', { observedAt, settled: false, everSettled: true }, 0, '0 listings'],
])('the listings of an account %s', (_account, market, listingsActive, words) => {
  const markup = renderToStaticMarkup(
    <AccountsTable
      holdings={[holdings('a', { market, counts: { listingsActive } })]}
      valuation={null}
      avatars={new Map()}
      now={Date.now()}
      onSelectAccount={() => {}}
    />,
  );
  const hints = [...markup.matchAll(/class="hint">(.*?)</g)].map(([, hint]) => hint);
  expect(hints).toEqual([words, '0 in storage']);
});
