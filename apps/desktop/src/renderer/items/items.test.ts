import { afterEach, expect, test, vi } from 'vitest';
import type { Suggestions } from '#shared/answers/catalogue.ts';
import type { SearchChip } from '../search/chip.ts';
import { collectionTile, itemMarket } from '../testing/items.ts';
import { StandIn } from '../testing/stand-in.ts';
import {
  collectionLabel,
  collectionSections,
  describeCollection,
  skinParts,
} from './browse/names.ts';
import { appendPage } from './browse/use-skin-pages.ts';
import { defaultVariant } from './market-name.ts';
import { searchOutcome } from './search.tsx';

afterEach(() => vi.unstubAllGlobals());

test('names are cut to what a tile shows', () => {
  expect(
    ['AK-47 | Redline (Field-Tested)', 'Sticker | A (Holo) | Paris', 'Key'].map(skinParts),
  ).toEqual([
    { lead: 'AK-47', title: 'Redline' },
    { lead: 'Sticker', title: 'A (Holo) | Paris' },
    { lead: null, title: 'Key' },
  ]);
  expect(['The Huntsman Collection', 'Theatre', 'The '].map(collectionLabel)).toEqual([
    'Huntsman',
    'Theatre',
    'The ',
  ]);
  expect(describeCollection(collectionTile('A', { skins: 1 }))).toBe(
    'A · 1 item · released Mar 5, 2024',
  );
  const tiles = [collectionTile('A', { kind: 'charm' }), collectionTile('B', { kind: 'sticker' })];
  expect(collectionSections(tiles)).toMatchObject([
    { title: 'Stickers & charms', collections: tiles },
  ]);
});

test('a skin that two pages bring is shown once', () => {
  const page = (names: string, next: number | null) => ({
    total: 3,
    next,
    skins: [...names].map((name) => ({ name, category: '', rarity: null, imageUrl: null })),
  });
  expect(appendPage(page('ab', 2), page('bc', null))).toEqual(page('abc', null));
});

test.each([
  [[0, 3, 2, 3], '1'],
  [[0, 0], '0'],
  [[null, null], '0'],
  [[], 'base'],
])('a skin held %j times in its wears opens as %s', (counts, name) => {
  const variants = counts.map((held, at) => ({ name: String(at), tier: null, label: null, held }));
  expect(defaultVariant({ base: 'base', variants })).toBe(name);
});

const covert: SearchChip = { kind: 'rarity', text: 'Covert', rarityId: 'covert' };
const items = [{ name: 'AWP | Asiimov', category: 'Rifle', image: null, keys: 1 }];
const weapons = [{ name: 'AWP', category: 'Rifle', skins: 40 }];

test.each<[string, Partial<Suggestions> | null, object]>([
  [
    'a weapon',
    { items, weapons },
    { kind: 'browse', chips: [covert, { kind: 'weapon', text: 'AWP' }] },
  ],
  ['an item', { items }, { kind: 'open', name: 'AWP | Asiimov (Factory New)', hint: '' }],
  ['nothing', {}, { kind: 'refused', reason: 'No item called “awp”.' }],
  ['a failure', null, { kind: 'refused', reason: '“awp” could not be looked up. Try again.' }],
])('typed text whose first suggestion is %s', async (_what, answer, outcome) => {
  const shell = new StandIn(itemMarket());
  if (answer)
    shell.answer({
      'catalogue.suggest': () => ({ items: [], collections: [], keywords: [], ...answer }),
    });
  vi.stubGlobal('window', { trading: shell });
  expect(await searchOutcome([covert, { kind: 'name', text: 'awp' }], ['a'])).toEqual(outcome);
});
