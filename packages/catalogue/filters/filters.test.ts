/*
 * Checks how filters become match keys, float bands and applied kits, and how buy orders are
 * marked by them. Many cases share one small catalogue built from item names and compare against
 * keys written out below; tests that need look-alike names or extra entries build their own.
 * Several cases tell an absent condition from an empty list, because the one restricts nothing and
 * the other lets nothing through.
 */
import { describe, expect, test } from 'vitest';
import type { OrderConstraint } from '#shared/answers/orders.ts';
import type { BuyOrderFilter, InventoryFilter, ListingFilter } from '#shared/commands/types.ts';
import { stripQuality } from '../naming/names.ts';
import { addEntries, emptyItems, itemsNamed } from '../testing.ts';
import { markBuyOrderMatches } from './buy-order-matches.ts';
import { resolveFilter, resolveListingFilter } from './filters.ts';

/**
 * The keys below depend on these names. One name can stand for several qualities, so Redline
 * yields three keys and Slate two.
 */
const items = itemsNamed(
  'AK-47',
  'AK-47 | Redline',
  'AK-47 | Slate',
  'AWP | Dragon Lore',
  'Desert Eagle | Blaze',
  'Sticker | Crown (Foil)',
  '5 Year Veteran Coin',
);
const { catalogue } = items;

const AK = '7::0:';
/**
 * The order matters, as cases pick by position: the first key is the plain one, the second the
 * StatTrak one.
 */
const REDLINE = ['7:282:4:', '7:282:9:', '7:282:12:'];
const SLATE = ['7:1035:4:', '7:1035:9:'];
const BLAZE = '1:37:4:';
const LORE = ['9:344:4:', '9:344:12:'];
/**
 * The 37 at the end is the kit id by which applied stickers and buy orders name this sticker.
 */
const CROWN = '1209::4:113=37';
const COIN = '874::4:';

type Chip = NonNullable<InventoryFilter['chips']>[number];
const item = (text: string) => ({ kind: 'item' as const, text });
const norm = (op: Chip['op'], value: number): Chip => ({ kind: 'norm', text: '', op, value });

test.each<[string, InventoryFilter, string[]]>([
  ['a search text', { search: ' redLINE ' }, REDLINE],
  ['two names', { chips: [item('redline'), item('blaze')] }, [...REDLINE, BLAZE]],
  ['a name that is a category', { chips: [item('Sticker')] }, [CROWN]],
  ['a name within a category', { search: 'crown', category: 'Rifle' }, []],
  [
    'a name in one quality',
    { chips: [item('ak-47 |'), { kind: 'category', text: '', quality: 'stattrak' }] },
    [REDLINE[1]!, SLATE[1]!],
  ],
  [
    'a plain quality',
    { search: 'awp', chips: [{ kind: 'category', text: '', quality: 'normal' }] },
    [LORE[0]!],
  ],
  ['a rarity by part of its name', { chips: [{ kind: 'rarity', text: 'classif' }] }, REDLINE],
  [
    'a rarity by its id',
    { chips: [{ kind: 'rarity', text: '', rarityId: 'rarity_ancient_weapon' }] },
    LORE,
  ],
  ['a rarity that there is not', { chips: [{ kind: 'rarity', text: 'shiny' }] }, []],
  ['a collection', { chips: [{ kind: 'collection', text: 'phoenix' }] }, REDLINE],
  ['a name that there is not', { search: 'nothing like it' }, []],
  ['some words of a name', { chips: [{ kind: 'name', text: 'ak redline' }] }, REDLINE],
  [
    'its own keys, narrowed',
    { matchKeys: [AK, REDLINE[0]!], chips: [item('redline')] },
    [REDLINE[0]!],
  ],
  ['its own keys, and none of them', { matchKeys: [AK], chips: [item('redline')] }, []],
])('a filter by %s names its kinds', (_by, filter, matchKeys) => {
  const resolved = resolveFilter(catalogue, filter);
  // No trace of search, chips or category may remain, for the engine gets keys in their place. A
  // name that finds nothing still has to leave an empty matchKeys.
  expect(Object.keys(resolved ?? {})).toEqual(['matchKeys']);
  expect(resolved?.matchKeys?.toSorted()).toEqual(matchKeys.toSorted());
});

test('who chooses one item by its whole name means no other that has the same words', () => {
  const alike = [
    'Sticker Capsule',
    'Enfu Sticker Capsule',
    'Sticker | Max',
    'Sticker | Max (Holo)',
  ];
  const { catalogue: sold } = itemsNamed(...alike);
  const resolved = (kind: Chip['kind'], text: string) =>
    resolveFilter(sold, { chips: [{ kind, text }] });
  expect(resolved('item', 'Sticker Capsule')?.matchKeys).toEqual(['4007::4:']);
  // A name chip searches by words and finds both capsules, where the item chip kept to the exact
  // one.
  expect(resolved('name', 'Sticker Capsule')?.matchKeys).toHaveLength(2);
  // Arrays have to agree in length here, so one empty object stands for exactly one kit: the Holo
  // sticker is not among them.
  expect(resolved('applied', 'Sticker | Max')?.applied).toMatchObject([{ kits: [{}] }]);
});

test.each([
  ['AK-47', ['AK-47', 'AK-47 | Redline']],
  ['★ Bayonet', ['★ Bayonet', '★ Bayonet | Doppler', '★ Bayonet | Fade']],
  ['★ Bayonet | Fade', ['★ Bayonet | Fade']],
  ['★ Bayonet | Doppler', ['★ Bayonet | Doppler']],
  ['Desert Eagle | Night', ['Desert Eagle | Night']],
])('who chooses "%s" means that weapon in all its qualities, and no other', (chosen, meant) => {
  // Stickers and graffiti that mention a weapon, the M9 Bayonet beside the Bayonet, and Night
  // Heist beside Night all share the chosen words, yet must stay out.
  const { catalogue: sold } = itemsNamed(
    'AK-47',
    'AK-47 | Redline',
    'Sticker | Hello AK-47',
    'Sealed Graffiti | Recoil AK-47 (Brick Red)',
    '★ Bayonet',
    '★ Bayonet | Doppler',
    '★ Bayonet | Fade',
    '★ M9 Bayonet | Doppler',
    '★ M9 Bayonet | Fade',
    'Desert Eagle | Night',
    'Desert Eagle | Night Heist',
  );
  const { matchKeys = [] } = resolveFilter(sold, { chips: [item(chosen)] }) ?? {};
  const skins = matchKeys.map((key) => stripQuality(sold.entry(key)?.marketHashNameBase ?? ''));
  expect([...new Set(skins)].toSorted()).toEqual(meant);
});

describe('a place within the float range of a skin', () => {
  test('is a range of floats for each range that skins have', () => {
    const { matchKeys, wearBands } = resolveFilter(catalogue, { chips: [norm('<=', 0.1)] }) ?? {};
    expect(matchKeys).toBeUndefined();
    // One band for each distinct float range among the fixtures. Redline's starts at 0.1 and is
    // 0.6 wide, so its lowest tenth ends at 0.1 + 0.1 × 0.6 = 0.16.
    expect(wearBands).toHaveLength(4);
    expect(wearBands?.find((band) => band.matchKeys.includes(REDLINE[0]!))).toEqual({
      matchKeys: REDLINE,
      minWear: 0.1,
      maxWear: expect.closeTo(0.16),
    });
  });

  test('is asked of the chosen skins only', () => {
    // Equal to 0 becomes a narrow window at the bottom of the range, not a single float.
    const filter = { search: 'blaze', chips: [norm('=', 0)] };
    expect(resolveFilter(catalogue, filter)?.wearBands).toEqual([
      { matchKeys: [BLAZE], minWear: 0, maxWear: expect.closeTo(0.00004) },
    ]);
  });

  test('that cannot be lets nothing through', () => {
    // The contradiction has to survive as an empty list. Were the property dropped, the filter
    // would count as none and let everything through.
    const chips = [norm('>', 0.5), norm('<', 0.5)];
    expect(resolveFilter(catalogue, { chips })).toEqual({ wearBands: [] });
  });
});

test('an applied sticker, patch or charm is asked for by its name', () => {
  const charms = itemsNamed('Sticker | Crown (Foil)', 'AK-47 | Redline');
  addEntries(charms, {
    key: '1355::12:299=36,314=5',
    marketHashNameBase: 'Souvenir Charm | Crown of Austin',
  });
  const applied: InventoryFilter['applied'] = [{ slot: 'charm-slot' }];
  const chip = (text: string): Chip => ({ kind: 'applied', text });
  const chips = [chip('crown'), chip('redline')];
  // The filter's own requirement stays first. Crown finds a sticker and a charm, while Redline
  // finds only a weapon, which is no kit, and so keeps an empty list.
  expect(resolveFilter(charms.catalogue, { applied, chips })).toEqual({
    applied: [
      { slot: 'charm-slot' },
      {
        kits: [
          { slot: 'sticker-slot', kitId: 37 },
          { slot: 'charm-slot', kitId: 36, highlight: 5 },
        ],
      },
      { kits: [] },
    ],
  });
});

test('what can only be displayed is left out, unless the catalogue knows of no such kind', () => {
  const excludeMatchKeys = [AK, '7::4:', COIN];
  expect(resolveFilter(catalogue, { excludeDisplayOnly: true })).toEqual({
    excludeMatchKeys,
    excludeCannotTrade: true,
  });
  // The tradableOnly flag itself passes on to the engine, so only part of the result is compared.
  expect(resolveFilter(catalogue, { tradableOnly: true })).toMatchObject({ excludeMatchKeys });
  // With no keys to exclude, the list is left out, yet the condition on what cannot be traded
  // stays.
  expect(resolveFilter(emptyItems().catalogue, { excludeDisplayOnly: true })).toEqual({
    excludeCannotTrade: true,
  });
});

test('a filter that restricts nothing is none', () => {
  const nothing = { search: ' ', category: '', chips: [], excludeDisplayOnly: false };
  expect(resolveFilter(catalogue, nothing)).toBeUndefined();
  expect(resolveListingFilter(catalogue, { chips: [] })).toBeUndefined();
});

test('listings are searched by the engine, which knows their ids', () => {
  // Read as an item name, 12345 would find nothing and empty the keys. It has to reach the engine
  // untouched, beside the key that the chip adds.
  const filter: ListingFilter = { venue: 'STEAM', search: ['12345'], chips: [item('blaze')] };
  expect(resolveListingFilter(catalogue, filter)).toEqual({
    venue: 'STEAM',
    search: ['12345'],
    matchKeys: [BLAZE],
  });
});

test.each<[string, BuyOrderFilter, boolean]>([
  ['part of its name', { search: ['other', 'REDLINE'] }, true],
  ['some words of its name', { search: ['ak redline'] }, true],
  ['its id', { search: ['777'] }, true],
  ['part of its id', { search: ['77'] }, false],
  ['another name', { search: ['slate'] }, false],
  ['its item', { chips: [item('redline')] }, true],
  ['a sticker that it wants', { chips: [item('crown')] }, true],
  ['another item', { chips: [item('slate')] }, false],
  ['no item at all', { chips: [item('nothing like it')] }, false],
  // Field-Tested reaches to 0.38, and the order wants at least 0.2.
  ['floats above its range', { minWear: 0.38 }, false],
  ['floats that reach into its range', { minWear: 0.37 }, true],
  ['floats that end where it begins', { maxWear: 0.2 }, false],
  ['floats that end within it', { maxWear: 0.25 }, true],
  ['a pattern that it wants', { paintSeed: 661 }, true],
  ['another pattern', { paintSeed: 1 }, false],
])('a buy order is found by %s', (_by, filter, matches) => {
  // Sticker 37 is the Crown of the fixtures, so a chip for it finds this rifle order through
  // accessoryKeys.
  const filters: OrderConstraint[] = [
    { kind: 'float', min: 0.2, max: 0.5 },
    { kind: 'pattern', seeds: [661] },
    { kind: 'stickers', stickers: [{ stickerId: 37, slot: null }] },
  ];
  const row = {
    buyOrderId: '777',
    hashName: 'AK-47 | Redline (Field-Tested)',
    filters,
  };
  expect(markBuyOrderMatches(items, [row], filter)).toEqual([{ ...row, matches }]);
});

test('without a filter no buy order is marked, and one without a float has none to match', () => {
  const row = {
    buyOrderId: '1',
    hashName: 'Sticker | Crown (Foil)',
    filters: null,
  };
  expect(markBuyOrderMatches(items, [row], undefined)).toEqual([row]);
  // A maximum of 1 seems to admit everything, but this order has neither a wear nor a float
  // constraint, so there is no window to compare.
  expect(markBuyOrderMatches(items, [row], { maxWear: 1 })).toMatchObject([{ matches: false }]);
});
