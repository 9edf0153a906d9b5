import { describe, expect, test } from 'vitest';
import type { BookRow, OrderConstraint } from '#shared/answers/orders.ts';
import type { TradeEntryDetail, TradeListRow } from '#shared/answers/trades.ts';
import { CsfloatKindsIndex, parseCsfloatSchema } from '../csfloat-kinds-index.ts';
import { addEntries, CSFLOAT_SCHEMA, emptyItems, itemsNamed } from '../testing.ts';
import { nameAccessory } from './accessories.ts';
import { enrichBuyOrder } from './buy-orders.ts';
import {
  enrich,
  enrichListed,
  enrichTradeEntry,
  enrichTradeItem,
  enrichTradeRow,
  enrichWork,
} from './rows.ts';
import { variantsOf } from './variants.ts';

const items = itemsNamed(
  'AK-47 | Redline',
  '★ Karambit | Doppler',
  'AWP | Dragon Lore',
  'Sticker | Crown (Foil)',
  "Charm | Lil' Ava",
  'Charm | Sticker Slab',
  '5 Year Veteran Coin',
);

test.each([
  ['7:282:4:', 0.2, 'AK-47 | Redline (Field-Tested)', 'AK-47 | Redline (Field-Tested)'],
  [
    '7:282:9:',
    0.2,
    'StatTrak™ AK-47 | Redline (Field-Tested)',
    'StatTrak™ AK-47 | Redline (Field-Tested)',
  ],
  [
    '9:344:12:',
    0.07,
    'Souvenir AWP | Dragon Lore (Minimal Wear)',
    'Souvenir AWP | Dragon Lore (Minimal Wear)',
  ],
  // The market sells all phases under one name.
  [
    '507:419:3:',
    0.01,
    '★ Karambit | Doppler (Factory New) — Phase 2',
    '★ Karambit | Doppler (Factory New)',
  ],
  [
    '507:415:3:81=0',
    0.01,
    '★ StatTrak™ Karambit | Doppler (Factory New) — Ruby',
    '★ StatTrak™ Karambit | Doppler (Factory New)',
  ],
  ['507:419:3:', null, '★ Karambit | Doppler — Phase 2', null],
  ['7:282:4:', 1.5, 'AK-47 | Redline', null],
  ['1209::4:113=37', null, 'Sticker | Crown (Foil)', 'Sticker | Crown (Foil)'],
  ['874::4:', null, '5 Year Veteran Coin', null],
])('%s with a float of %s is %s', (matchKey, paintWear, name, marketHashName) => {
  expect(enrich(items, { matchKey, paintWear })).toMatchObject({
    matchKey,
    name,
    marketHashName,
    unresolved: null,
    imageUrl: expect.stringMatching(/^kv-image:\/\/.*\/128$/),
  });
});

test('a row keeps its own fields and gets what the catalogue knows of its item', () => {
  const row = { localId: 'a', matchKey: '7:282:4:', minWear: 0.12, maxWear: 0.7 };
  expect(enrich(items, row)).toMatchObject({
    localId: 'a',
    maxWear: 0.7,
    name: 'AK-47 | Redline (Minimal Wear)',
    category: 'Rifle',
    rarity: { name: 'Classified' },
    collection: { id: 'the-phoenix-collection', name: 'The Phoenix Collection' },
    minFloat: 0.1,
    maxFloat: 0.7,
    catalogueMarketable: true,
    csfloatSupport: null,
  });
});

test('an item that the catalogue lacks is described by its numbers, and looked up later', () => {
  const known = itemsNamed('AK-47 | Redline');
  const csfloat = new CsfloatKindsIndex(parseCsfloatSchema(CSFLOAT_SCHEMA, '', null));
  const { catalogue } = known;
  const sticker = { matchKey: '1209::4:113=777', defIndex: 1209, paintIndex: null, quality: 4 };
  expect(enrich({ catalogue, csfloat }, sticker)).toMatchObject({
    name: 'Def 1209',
    marketHashName: null,
    unresolved: 'not-in-revision',
    csfloatSupport: 'supported',
  });
  const rifle = { matchKey: '7:999:9:', defIndex: 7, paintIndex: 999, quality: 9, paintWear: 0.2 };
  expect(enrich({ catalogue, csfloat }, rifle)).toMatchObject({
    name: 'StatTrak™ · Def 7 · Paint 999 (Field-Tested)',
    csfloatSupport: 'unsupported',
  });
  expect(enrich(known, { matchKey: '', defIndex: null })).toMatchObject({ name: 'Def 0' });
  expect(catalogue.status().misses).toBe(2);

  const { unresolved } = enrich(emptyItems(), sticker);
  expect(unresolved).toBe('never-fetched');
});

test('a listing goes by its market name where no more is known of its item', () => {
  const hashName = 'AK-47 | Redline (Field-Tested)';
  expect(enrichListed(items, { matchKey: '', hashName })).toMatchObject({
    name: hashName,
    marketHashName: hashName,
    matchKey: '7:282:4:',
    imageUrl: expect.any(String),
    unresolved: null,
  });
  expect(enrichListed(items, { matchKey: '9:344:12:', hashName }).name).toContain('Dragon Lore');
  const ofOtherGame = enrichListed(items, { matchKey: '', hashName, assetId: null });
  expect(ofOtherGame).toMatchObject({ marketHashName: null, imageUrl: null });
});

test('work on a buy order goes by its market name, all other work by its item', () => {
  const order = { matchKey: '1:1:1:', hashName: 'AK-47 | Redline (Field-Tested)' };
  expect(enrichWork(items, order)).toMatchObject({
    matchKey: '',
    name: order.hashName,
    marketHashName: order.hashName,
    imageUrl: expect.any(String),
    unresolved: null,
  });
  expect(enrichWork(items, { matchKey: '', hashName: '' })).toMatchObject({
    name: 'A buy order',
    marketHashName: null,
    imageUrl: null,
  });
  expect(enrichWork(items, { matchKey: '7:282:4:', hashName: null }).name).toBe('AK-47 | Redline');
});

describe('what was traded', () => {
  const unknown = { matchKey: '1:1:1:', hashName: 'AWP | Dragon Lore (Factory New)' };

  test.each<[string, Parameters<typeof enrichTradeItem>[1], string, string | null]>([
    ['its key', { matchKey: '7:282:4:', paintWear: 0.2 }, 'AK-47 | Redline (Field-Tested)', null],
    ['its market name', unknown, 'AWP | Dragon Lore (Factory New)', null],
    ['its market name alone', { hashName: 'Anything' }, 'Anything', null],
    ['its numbers', { ...unknown, hashName: null, defIndex: 1 }, 'Def 1', 'not-in-revision'],
    ['nothing', { matchKey: '', hashName: null }, 'Unknown item', 'no-identity'],
  ])('is named by %s', (_by, row, name, unresolved) => {
    expect(enrichTradeItem(items, row)).toMatchObject({
      matchKey: row.matchKey ?? '',
      name,
      unresolved,
    });
  });

  test('has a picture and a rarity by its market name too', () => {
    expect(enrichTradeItem(items, unknown)).toMatchObject({
      rarity: { name: 'Covert' },
      imageUrl: expect.any(String),
    });
  });

  test('is named at every place of a trade', () => {
    const second = { matchKey: '1209::4:113=37', side: 'GIVE' } as const;
    const row = { matchKey: '7:282:4:', second } as TradeListRow;
    expect(enrichTradeRow(items, row).second).toMatchObject({
      name: 'Sticker | Crown (Foil)',
      side: 'GIVE',
    });
    expect(enrichTradeRow(items, { ...row, second: null }).second).toBeNull();

    const sale = { hashName: 'AWP | Dragon Lore (Factory New)', priceCents: 5 };
    const entry = { ...row, groups: [second], csfloat: [sale] } as unknown as TradeEntryDetail;
    expect(enrichTradeEntry(items, entry)).toMatchObject({
      name: 'AK-47 | Redline',
      groups: [{ name: 'Sticker | Crown (Foil)' }],
      csfloat: [{ name: 'AWP | Dragon Lore (Factory New)', priceCents: 5 }],
    });
  });
});

describe('what is applied to an item', () => {
  const slot = {
    kind: 'sticker-slot',
    slot: 0,
    kitId: 0,
    wear: 0.5,
    pattern: null,
    highlight: null,
    wrappedKitId: null,
  } as const;
  const charm = { ...slot, kind: 'charm-slot' } as const;
  const withHighlights = itemsNamed(
    'Sticker | Crown (Foil)',
    "Charm | Lil' Ava",
    'Charm | Sticker Slab',
  );
  addEntries(
    withHighlights,
    { key: '1355::12:299=36,314=5', marketHashNameBase: 'Souvenir Charm | Austin 2025' },
    { key: '4609::4:113=4550', marketHashNameBase: 'Patch | Crown', marketable: false },
  );

  test.each([
    [
      'a sticker',
      { ...slot, kitId: 37 },
      'sticker',
      'Sticker | Crown (Foil)',
      'Sticker | Crown (Foil)',
    ],
    ['a patch that cannot be sold', { ...slot, kitId: 4550 }, 'patch', 'Patch | Crown', null],
    ['a charm', { ...charm, kitId: 1 }, 'charm', "Charm | Lil' Ava", "Charm | Lil' Ava"],
    [
      'a charm with a highlight',
      { ...charm, kitId: 36, highlight: 5 },
      'charm',
      'Souvenir Charm | Austin 2025',
      'Souvenir Charm | Austin 2025',
    ],
    [
      'a slab',
      { ...charm, kitId: 37, wrappedKitId: 37 },
      'charm',
      'Sticker Slab | Crown (Foil)',
      'Sticker Slab | Crown (Foil)',
    ],
    [
      'a slab with an unknown sticker',
      { ...charm, kitId: 37, wrappedKitId: 99_999 },
      'charm',
      'Charm | Sticker Slab',
      'Charm | Sticker Slab',
    ],
    ['an unknown sticker or patch', { ...slot, kitId: 99_998 }, 'sticker', null, null],
  ])('%s', (_what, accessory, family, name, marketHashName) => {
    expect(nameAccessory(withHighlights.catalogue, accessory)).toMatchObject({
      ...accessory,
      family,
      name,
      marketHashName,
      referencePrice: null,
    });
  });

  test('is looked up when nothing is known of it', () => {
    expect(withHighlights.catalogue.status().misses).toBe(2);
  });
});

test('a buy order shows its item, and names the stickers and charms that it asks for', () => {
  const filters: OrderConstraint[] = [
    { kind: 'float', min: 0.1, max: null },
    {
      kind: 'stickers',
      stickers: [
        { stickerId: 37, slot: 2 },
        { stickerId: 99_999, slot: null },
      ],
    },
    { kind: 'charms', charms: [{ charmId: 1 }] },
  ];
  const editPending = { sentAt: 'now', priceCents: 5, quantity: 1, filters };
  const row = { hashName: 'AK-47 | Redline (Field-Tested)', filters: null, editPending } as BookRow;
  expect(enrichBuyOrder(items, row)).toMatchObject({
    imageUrl: expect.any(String),
    filters: null,
    editPending: {
      sentAt: 'now',
      filters: [
        filters[0],
        {
          stickers: [
            {
              stickerId: 37,
              slot: 2,
              name: 'Sticker | Crown (Foil)',
              imageUrl: expect.any(String),
            },
            { stickerId: 99_999, name: null, imageUrl: null },
          ],
        },
        { charms: [{ charmId: 1, name: "Charm | Lil' Ava" }] },
      ],
    },
  });
});

describe('the variants of a market name', () => {
  test('are the wears that its floats reach, in every quality', () => {
    const variants = variantsOf(items, 'StatTrak™ AK-47 | Redline (Field-Tested)');
    expect(variants).toMatchObject({
      base: 'StatTrak™ AK-47 | Redline',
      skin: 'AK-47 | Redline',
      known: true,
      minFloat: 0.1,
      collection: { name: 'The Phoenix Collection' },
      qualities: [
        { label: 'Normal', name: 'AK-47 | Redline (Field-Tested)', current: false },
        { name: 'StatTrak™ AK-47 | Redline (Field-Tested)', current: true },
        { name: 'Souvenir AK-47 | Redline (Field-Tested)', current: false },
      ],
    });
    expect(variants.variants.map(({ tier }) => tier)).toEqual(['MW', 'FT', 'WW', 'BS']);
    expect(variants.variants[1]).toMatchObject({ band: 2, keys: ['7:282:9:'] });
  });

  test('show the phase that was asked for and cover them all', () => {
    const asked = variantsOf(items, '★ Karambit | Doppler (Factory New) — Sapphire');
    const sapphire = enrich(items, { matchKey: '507:416:3:' });
    expect(asked.imageUrl).toBe(sapphire.imageUrl);
    expect(asked.variants.map(({ label, keys }) => [label, keys.length])).toEqual([
      ['Factory New', 7],
      ['Minimal Wear', 7],
    ]);
  });

  test('are one for an item without wear, and for one that is not known', () => {
    expect(variantsOf(items, 'Sticker | Crown (Foil)')).toMatchObject({
      variants: [{ name: 'Sticker | Crown (Foil)', band: null, keys: ['1209::4:113=37'] }],
      qualities: [],
    });
    expect(variantsOf(items, ' AK-47 | New (Factory New) ')).toMatchObject({
      base: 'AK-47 | New (Factory New)',
      known: false,
      variants: [{ name: 'AK-47 | New (Factory New)', keys: [] }],
    });
  });
});
