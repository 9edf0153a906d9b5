import { expect, test } from 'vitest';
import type { SearchChip } from './chip.ts';
import { addChip, completeChip } from './edit.ts';
import {
  browseChips,
  chipAccounts,
  chipsToBuyOrderFilter,
  chipsToFilter,
  chipsToListingFilter,
  LISTING_CHIP_KINDS,
} from './filters.ts';
import { parse } from './grammar.ts';
import { chipLabel } from './label.ts';
import { visibleChips } from './scoped-chips.ts';
import { completions, distinctSuggestions, ownedSuggestions } from './suggest.ts';
import { inOrder, ownedRows, typedRows } from './suggestions.ts';

const chipsOf = (...texts: string[]) => texts.flatMap((text) => parse(text).chips);
const unit = (text: string, accountId: string): SearchChip => ({
  kind: 'unit',
  text,
  accountId,
  casketId: `${text} casket`,
});
const account = (accountId: string): SearchChip => ({
  kind: 'account',
  text: accountId,
  accountId,
});

test.each([
  ['awp fn st', ['wear fn', 'category stattrak'], ['awp']],
  ['f > 0.15', ['float > 0.15'], []],
  ['f>0.15', ['float > 0.15'], []],
  ['f> 0.15', ['float > 0.15'], []],
  ['float >0.15', ['float > 0.15'], []],
  ['>.15', ['float > 0.15'], []],
  ['float 0.15', [], ['float', '0.15']],
  ['< 0.15', [], ['<', '0.15']],
  ['=0.15', [], ['=0.15']],
  ['float < 5', ['seed 5'], ['float', '<']],
  ['f>5', [], ['f>5']],
  ['0.2-0.1 0-1 .1-.20', ['float 0-1', 'float 0.1-0.2'], ['0.2-0.1']],
  ['nf<0.01', ['norm nf<0.01 < 0.01'], []],
  ['nf 0.5', ['norm nf = 0.5'], []],
  ['norm', ['category normal'], []],
  ['norm < 0.1', ['norm norm < 0.1'], []],
  ['#0661 seed 1001', ['seed 661'], ['seed', '1001']],
  ['seed fn', ['wear fn'], ['seed']],
  ['ssg 08', ['seed 8'], ['ssg']],
  ['factory new Factory-New Field-Tested', ['wear fn', 'wear ft'], ['factory-new']],
  ['in storage In inventory', ['where storage', 'where inv'], []],
  ['market market locked', ['where market', 'lock market'], []],
  ['with a charm has stickers', ['applied charm', 'applied stickers'], []],
  [
    'mil spec StatTrak™ ★ Souvenír',
    ['rarity Mil-Spec Grade', 'category stattrak', 'category souvenir'],
    [],
  ],
  ['  ', [], []],
])('"%s" is read as %j, leaving %j', (text, chips, unclaimed) => {
  const parsed = parse(text);
  expect(parsed.chips.map((chip) => `${chip.kind} ${chip.text}`)).toEqual(chips);
  expect(parsed.unclaimed).toEqual(unclaimed);
});

test('about a float means half a thousandth either way, within its range', () => {
  expect(chipsOf('f = 0.2', 'f = 0')).toMatchObject([
    { minWear: 0.1995, maxWear: 0.2005 },
    { minWear: 0, maxWear: 0.0005 },
  ]);
});

test.each([
  ['f > 0.15', 'Float above 0.15'],
  ['f = 0.2', 'Float about 0.2'],
  ['0.1-0.2', 'Float 0.1–0.2'],
  ['nf < 0.01', 'Top 1 % of its range'],
  ['nf > 0.99', 'Bottom 1 % of its range'],
  ['nf < 0.123', 'Top 12.3 % of its range'],
  ['fn', 'Factory New 0–0.07'],
  ['storage', 'In storage'],
  ['market', 'Listed'],
  ['locked', 'Trade-protected'],
])('"%s" is shown as "%s"', (text, label) => {
  expect(chipsOf(text).map(chipLabel)).toEqual([label]);
});

test('a chip takes the place of the one that answered the same question', () => {
  const chips = [...chipsOf('inv'), unit('Knives', 'a'), ...chipsOf('fn', 'mw')].reduce(
    addChip,
    [] as SearchChip[],
  );
  expect(chips.map(({ text }) => text)).toEqual(['Knives', 'mw']);
});

test('a storage unit stands only beside accounts that may own it', () => {
  expect(addChip([account('b')], unit('Knives', 'a'))).toEqual([unit('Knives', 'a')]);
  expect(addChip([account('a'), account('b')], unit('Knives', 'a'))).toHaveLength(3);
  expect(addChip([unit('Knives', 'c')], account('a'))).toEqual([account('a')]);
  expect(addChip([account('a')], account('a'))).toHaveLength(1);
});

test.each([
  ['wear', 'Factory New', { text: 'fn', maxWear: 0.07 }],
  ['category', 'StatTrak™', { text: 'stattrak', quality: 'stattrak' }],
  ['where', 'market', { text: 'market', listed: true }],
  ['applied', 'Crown (Foil)', { text: 'Crown (Foil)' }],
  ['applied', 'Stickers', { accessory: 'sticker' }],
] as const)('a %s chip named "%s" is completed', (kind, text, expected) => {
  expect(completeChip(kind, text)).toMatchObject({ kind, ...expected });
});

test.each([
  ['awp f', ['awp float < ', 'awp float > ', 'awp float = ']],
  ['f <', ['f <']],
  ['nf<0.', ['nf<0.']],
  ['f <0.1', []],
  ['pa', ['seed ']],
  ['x', []],
])('"%s" may be filled up to %j', (text, fills) => {
  expect(completions(text).fills.map(({ fill }) => fill)).toEqual(fills);
});

test.each([
  ['st', ['where storage', 'applied stickers']],
  ['battle ', ['wear bs']],
  ['mi', ['wear mw']],
  ['mi ', []],
  ['with s', ['applied stickers']],
])('"%s" offers the chips %j', (text, chips) => {
  expect(completions(text).words.map(({ chip }) => `${chip.kind} ${chip.text}`)).toEqual(chips);
});

test.each([
  ['awp fn st', 'Factory New 0–0.07, StatTrak™, awp'],
  ['awp fn norm', 'Factory New 0–0.07, Normal, awp'],
  ['fn awp f', 'Float below …'],
  ['awp fn f <', 'Float below …'],
  ['fn mw', 'Factory New 0–0.07'],
  ['fn', 'Factory New 0–0.07'],
  ['awp asiimov', undefined],
  ['ak redline field', 'Field-Tested 0.15–0.38, ak redline'],
])('the first that "%s" offers of itself is "%s"', (text, label) => {
  expect(typedRows(text)[0]?.label).toBe(label);
});

test('a bar offers what it can ask of a longer text', () => {
  const [whole] = typedRows('awp fn st locked', LISTING_CHIP_KINDS);
  expect(whole?.label).toBe('Factory New 0–0.07, StatTrak™, awp');
});

test('own storage units are offered by how well their names fit what is left of the text', () => {
  const units = ['Old knives', 'knife box', 'Knives'].map((label) => ({
    label,
    accountId: 'a',
    casketId: label,
  }));
  const offered = (text: string) =>
    ownedSuggestions(text, { units, accounts: [] }).units.map(({ text: label }) => label);
  expect(offered('ft knives')).toEqual(['Knives', 'Old knives']);
  expect(offered('k')).toEqual(['knife box', 'Knives']);
});

test.each(['Shelf 12', 'Knives'])(
  'a storage unit named "%s" comes first for that very text',
  (label) => {
    const scope = { units: [{ label, accountId: 'a', casketId: '1' }], accounts: [] };
    const offered = (text: string) =>
      inOrder(text, { typed: typedRows(text), owned: ownedRows(text, scope), known: [] });
    expect(offered(`${label.toLowerCase()} `)[0]).toMatchObject({ kind: 'unit', label });
    expect(offered(label).filter(({ kind }) => kind === 'unit')).toHaveLength(1);
    expect(offered('shelf 1 knives')[0]?.kind).not.toBe('unit');
  },
);

test('a rarity that was typed and suggested is shown once, with the catalogue id', () => {
  const typed = { id: 1, chip: { kind: 'rarity', text: 'Covert' } as SearchChip };
  const suggested = { id: 2, chip: { ...typed.chip, rarityId: 'ancient' } };
  expect(distinctSuggestions([typed, suggested])).toEqual([{ id: 1, chip: suggested.chip }]);
});

test('the inventory is read within every bound that was asked for', () => {
  expect(chipsToFilter([])).toEqual({ chips: [] });
  expect(chipsToFilter(chipsOf('fn', '<0.03', '>0.01'))).toEqual({
    minWear: 0.01,
    maxWear: 0.03,
    chips: [],
  });
  const located = chipsToFilter([unit('Knives', 'a'), ...chipsOf('inv')]);
  expect(located).toStrictEqual({ location: 'MAIN', chips: [] });
  expect(chipsToFilter([...chipsOf('stickered', 'charmed', 'stickered'), account('a')])).toEqual({
    applied: [{ slot: 'sticker-slot' }, { slot: 'charm-slot' }],
    chips: [],
  });
});

test('listings and buy orders are searched by name, and by what each of them knows', () => {
  const chips: SearchChip[] = [
    { kind: 'name', text: 'one' },
    { kind: 'name', text: 'two' },
    ...chipsOf('covert', 'nf < 0.1', 'inv'),
  ];
  expect(chipsToListingFilter(chips.slice(0, 3))).toEqual({
    search: ['one', 'two'],
    chips: [{ kind: 'rarity', text: 'Covert' }],
  });
  expect(chipsToBuyOrderFilter(chipsOf('nf < 0.1', 'inv'))).toEqual({});
});

test('skins are browsed by what the catalogue knows of them, and by nothing of a copy', () => {
  const browsed: SearchChip[] = [
    { kind: 'weapon', text: 'AWP' },
    { kind: 'rarity', text: 'Covert', rarityId: 'ancient' },
  ];
  expect(browseChips([...chipsOf('fn'), ...browsed, account('a')])).toStrictEqual(browsed);
});

test('chips of an account that the page does not show neither count nor vanish', () => {
  const kept = [account('a'), ...chipsOf('fn')];
  expect(visibleChips(kept, ['b']).map(({ text }) => text)).toEqual(['fn']);
  expect(visibleChips(kept, ['a', 'b'])).toEqual(kept);
  expect(chipAccounts(kept, ['b', 'a'])).toEqual(['a']);
  expect(chipAccounts(kept, ['b', 'c'])).toEqual(['b', 'c']);
});
