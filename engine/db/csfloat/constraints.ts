/*
 * Translates between the filters CSFloat reports for a buy order and the typed filter set that is
 * compared, checked and sent. Reported properties pass through small readers that tell an absent
 * filter (null) from an unreadable one (undefined); readConstraints, the summary and the filter
 * list all build on that difference. A person's input goes through validateConstraints, and
 * constraintsWire puts a set back under CSFloat's keys. The functions keep no state between calls
 * and leave their arguments unchanged.
 */
import type { OrderConstraint } from '#shared/answers/orders.ts';
import { type Fields, isObject } from '#shared/json.ts';
import type { CsfloatConstraints } from '#shared/venues/csfloat.ts';

export const constraintWireKeys = [
  'min_float',
  'max_float',
  'paint_seeds',
  'min_keychain_pattern',
  'max_keychain_pattern',
  'applied_stickers',
  'applied_keychains',
] as const;

type WireKey = (typeof constraintWireKeys)[number];

const paintSeedMax = 1000;
const constraintListMax = 100;
const FLOAT_TOLERANCE = 1e-9;
const DISPLAY_MAX = 60;

/**
 * Only the 'preservable' variant carries constraints, so the type checker keeps a caller from
 * building an edit on a partial reading.
 */
type ConstraintsReading =
  | { kind: 'unreported' }
  | { kind: 'unknown'; unknownKeys: string[] }
  | { kind: 'preservable'; unknownKeys: []; constraints: CsfloatConstraints };

/**
 * Reads what CSFloat reported for a buy order. An edit replaces the order's whole filter set,
 * so an order with anything we cannot read back is "unknown" and must not be edited here.
 */
export function readConstraints(properties: Fields | null): ConstraintsReading {
  if (properties === null) return { kind: 'unreported' };
  // Starts with the keys that have no reader; take then adds known keys whose value could not be
  // read. For { min_float: '0.1', extra: 1 } it ends as ['extra', 'min_float'].
  const unknownKeys = Object.keys(properties).filter((key) => !isWireKey(key));
  const take = <Value>(key: WireKey, reader: Reader<Value>): Value | null => {
    const value = read(properties, key, reader);
    if (value === undefined) unknownKeys.push(key);
    return value ?? null;
  };
  // Has to be built before the length check below, since take adds to unknownKeys as a side
  // effect.
  const constraints = {
    minFloat: take('min_float', floatOf),
    maxFloat: take('max_float', floatOf),
    paintSeeds: take('paint_seeds', seedsOf),
    minKeychainPattern: take('min_keychain_pattern', patternOf),
    maxKeychainPattern: take('max_keychain_pattern', patternOf),
    appliedStickers: take('applied_stickers', objectsOf),
    appliedKeychains: take('applied_keychains', objectsOf),
  };
  return unknownKeys.length > 0
    ? { kind: 'unknown', unknownKeys }
    : { kind: 'preservable', unknownKeys: [], constraints };
}

export function preservableConstraints(properties: Fields | null): CsfloatConstraints | null {
  const reading = readConstraints(properties);
  return reading.kind === 'preservable' ? reading.constraints : null;
}

/** CSFloat tells an order by name without any filters where it was placed without them. */
export function isPlainOrder(hashName: string | null, propertiesJson: string | null): boolean {
  return hashName !== null && propertiesJson === null;
}

/** Limits that keep nothing out, so that an order is the same without them. */
const OPEN_LIMITS: Partial<Record<WireKey, number>> = { min_float: 0, max_float: 1 };

/** Which of the wanted filters an order does not have at all. */
export function missingFilters(wanted: CsfloatConstraints, properties: Fields | null): WireKey[] {
  const isThere = (value: unknown) => (Array.isArray(value) ? value.length > 0 : value != null);
  const wire = constraintsWire(wanted);
  // Looks at presence, not at values: an order with max_float 0.5 is not missing a wanted 0.07. A
  // wanted range of 0 to 0.07 against {} gives just ['max_float'], because a lowest float of 0
  // equals its open limit.
  return constraintWireKeys.filter(
    (key) => isThere(wire[key]) && wire[key] !== OPEN_LIMITS[key] && !isThere(properties?.[key]),
  );
}

/** Checks a filter set that a person sends and brings it into the form an order is sent with. */
export function validateConstraints(input: CsfloatConstraints): CsfloatConstraints {
  // Each end is checked by itself before the two are compared, so isAbove sees only null or
  // numbers in range. Equal ends pass.
  checkFloat('lowest', input.minFloat);
  checkFloat('highest', input.maxFloat);
  if (isAbove(input.minFloat, input.maxFloat)) {
    throw new Error('The lowest float is above the highest');
  }
  checkPattern('lowest', input.minKeychainPattern);
  checkPattern('highest', input.maxKeychainPattern);
  if (isAbove(input.minKeychainPattern, input.maxKeychainPattern)) {
    throw new Error('The lowest charm pattern is above the highest');
  }
  return {
    minFloat: input.minFloat,
    maxFloat: input.maxFloat,
    paintSeeds: checkedSeeds(input.paintSeeds),
    minKeychainPattern: input.minKeychainPattern,
    maxKeychainPattern: input.maxKeychainPattern,
    appliedStickers: checkedAccessories('sticker', input.appliedStickers),
    appliedKeychains: checkedAccessories('charm', input.appliedKeychains),
  };
}

export function constraintsEqual(a: CsfloatConstraints, b: CsfloatConstraints): boolean {
  // Patterns must match exactly, floats within a tolerance, seeds as a set and accessories by
  // definition id alone, so a differing slot does not make two sets unequal.
  return (
    floatsEqual(a.minFloat, b.minFloat) &&
    floatsEqual(a.maxFloat, b.maxFloat) &&
    a.minKeychainPattern === b.minKeychainPattern &&
    a.maxKeychainPattern === b.maxKeychainPattern &&
    sameList(distinctAscending(a.paintSeeds), distinctAscending(b.paintSeeds)) &&
    sameList(definitionIds(a.appliedStickers), definitionIds(b.appliedStickers)) &&
    sameList(definitionIds(a.appliedKeychains), definitionIds(b.appliedKeychains))
  );
}

/** The filter set under CSFloat's keys, with empty filters left out. */
export function constraintsWire(
  constraints: CsfloatConstraints,
): Partial<Record<WireKey, unknown>> {
  const wire: Partial<Record<WireKey, unknown>> = {};
  const put = (key: WireKey, value: number | unknown[] | null) => {
    // Zero is neither null nor an empty list, so a lowest float of 0 is still written.
    if (value === null || (Array.isArray(value) && value.length === 0)) return;
    wire[key] = structuredClone(value);
  };
  put('min_float', constraints.minFloat);
  put('max_float', constraints.maxFloat);
  put('paint_seeds', constraints.paintSeeds);
  put('min_keychain_pattern', constraints.minKeychainPattern);
  put('max_keychain_pattern', constraints.maxKeychainPattern);
  put('applied_stickers', constraints.appliedStickers);
  put('applied_keychains', constraints.appliedKeychains);
  return wire;
}

/** One line for a person, or null when the order takes any unit of its item. */
export function constraintsSummary(properties: Fields | null): string | null {
  if (properties === null) return 'constraints not reported';
  const parts: string[] = [];
  const minFloat = read(properties, 'min_float', floatOf);
  const maxFloat = read(properties, 'max_float', floatOf);
  // A lowest float of 0 alone adds no part, since it keeps nothing out; { max_float: 0.07 } reads
  // 'float 0–0.07'.
  if (minFloat || maxFloat) parts.push(`float ${minFloat || 0}–${maxFloat || 1}`);
  const seeds = read(properties, 'paint_seeds', seedsOf) ?? [];
  if (seeds.length > 0) parts.push(`${seeds.length === 1 ? 'seed' : 'seeds'} ${seeds.join(', ')}`);
  const stickers = read(properties, 'applied_stickers', objectsOf)?.length ?? 0;
  if (stickers > 0) parts.push(`${stickers} ${stickers === 1 ? 'sticker' : 'stickers'}`);
  const keychains = read(properties, 'applied_keychains', objectsOf)?.length ?? 0;
  if (keychains > 0) parts.push(`${keychains} ${keychains === 1 ? 'keychain' : 'keychains'}`);
  const minPattern = read(properties, 'min_keychain_pattern', patternOf);
  const maxPattern = read(properties, 'max_keychain_pattern', patternOf);
  if (minPattern || maxPattern) {
    parts.push(`keychain pattern ${minPattern ?? 0}–${maxPattern ?? '∞'}`);
  }
  // The parts above pass over an unreadable value as if it were absent, so its key has to be named
  // here together with the keys that have no reader.
  const reading = readConstraints(properties);
  if (reading.kind === 'unknown') parts.push(`also ${reading.unknownKeys.join(', ')}`);
  return parts.length === 0 ? null : parts.join(' · ');
}

/** The filters one by one, what we recognise first; null when CSFloat reported none at all. */
export function constraintFilters(properties: Fields | null): OrderConstraint[] | null {
  if (properties === null) return null;
  const recognised: OrderConstraint[] = [];
  const unrecognised: OrderConstraint[] = [];
  // Unlike the summary, this keeps the unreadable value itself, to be shown beside its key. The
  // caller gets null for it and goes on with the filters that can be read.
  const take = <Value>(key: WireKey, reader: Reader<Value>): Value | null => {
    const value = read(properties, key, reader);
    if (value === undefined) unrecognised.push(asUnrecognised(key, properties[key]));
    return value ?? null;
  };
  const minFloat = take('min_float', floatOf);
  const maxFloat = take('max_float', floatOf);
  // Tests against null rather than truthiness, so a limit of 0 survives as a filter: { min_float:
  // 0 } gives min 0 and max null.
  if (minFloat !== null || maxFloat !== null) {
    recognised.push({ kind: 'float', min: minFloat, max: maxFloat });
  }
  const seeds = take('paint_seeds', seedsOf) ?? [];
  if (seeds.length > 0) recognised.push({ kind: 'pattern', seeds });
  const stickers = take('applied_stickers', appliedAccessoryList) ?? [];
  if (stickers.length > 0) {
    recognised.push({
      kind: 'stickers',
      stickers: stickers.map(({ id, slot }) => ({ stickerId: id, slot })),
    });
  }
  const charms = take('applied_keychains', appliedAccessoryList) ?? [];
  if (charms.length > 0) {
    recognised.push({ kind: 'charms', charms: charms.map(({ id }) => ({ charmId: id })) });
  }
  const minPattern = take('min_keychain_pattern', patternOf);
  const maxPattern = take('max_keychain_pattern', patternOf);
  if (minPattern !== null || maxPattern !== null) {
    recognised.push({ kind: 'charm-pattern', min: minPattern, max: maxPattern });
  }
  for (const [key, value] of Object.entries(properties)) {
    if (!isWireKey(key)) unrecognised.push(asUnrecognised(key, value));
  }
  return [...recognised, ...unrecognised];
}

/** Answers undefined for a value of another shape than the filter has. */
type Reader<Value> = (value: unknown) => Value | undefined;

/** Null when there is no such filter, undefined when there is one that cannot be read. */
function read<Value>(
  properties: Fields,
  key: WireKey,
  reader: Reader<Value>,
): Value | null | undefined {
  const value = properties[key] ?? null;
  return value === null ? null : reader(value);
}

/**
 * The range test also drops NaN, which fails both comparisons; numbers sent as text are not
 * converted.
 */
function floatOf(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 && value <= 1 ? value : undefined;
}

function patternOf(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? (value as number) : undefined;
}

/**
 * Takes negative and repeated integers too; the range of 0 to 1000 is enforced only in
 * checkedSeeds. One bad entry makes the whole list unreadable.
 */
function seedsOf(value: unknown): number[] | undefined {
  return Array.isArray(value) && value.every(Number.isSafeInteger) ? [...value] : undefined;
}

/**
 * Entries are kept whole, with fields such as slot, and cloned so that they are not shared with
 * the reported properties.
 */
function objectsOf(value: unknown): Fields[] | undefined {
  return Array.isArray(value) && value.every(isObject) ? structuredClone(value) : undefined;
}

/**
 * Stricter than objectsOf, as each entry must also have an integer sId. A slot that is absent or
 * no integer becomes null and does not spoil the list.
 */
function appliedAccessoryList(value: unknown): { id: number; slot: number | null }[] | undefined {
  const entries = objectsOf(value);
  if (!entries?.every((entry) => Number.isSafeInteger(entry.sId))) return undefined;
  return entries.map((entry) => ({
    id: entry.sId as number,
    slot: patternOf(entry.slot) ?? null,
  }));
}

function isWireKey(key: string): key is WireKey {
  return (constraintWireKeys as readonly string[]).includes(key);
}

function asUnrecognised(key: string, value: unknown): OrderConstraint {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? String(value));
  // Splitting by code point keeps the cut from halving a surrogate pair. A text of 80 characters
  // is shown as its first 57 and an ellipsis.
  const characters = [...text];
  const shown =
    characters.length > DISPLAY_MAX ? `${characters.slice(0, DISPLAY_MAX - 3).join('')}…` : text;
  return { kind: 'unrecognised', key, value: shown };
}

function checkFloat(which: string, value: number | null): void {
  if (value !== null && floatOf(value) === undefined) {
    throw new Error(`The ${which} float must be between 0 and 1`);
  }
}

function checkPattern(which: string, value: number | null): void {
  if (value !== null && !isWholeFrom0(value)) {
    throw new Error(`The ${which} charm pattern must be a whole number`);
  }
}

function isWholeFrom0(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/**
 * An open end on either side, given as null, can never conflict.
 */
function isAbove(lowest: number | null, highest: number | null): boolean {
  return lowest !== null && highest !== null && lowest > highest;
}

function checkedSeeds(seeds: number[] | null): number[] | null {
  if (seeds === null) return null;
  if (!Array.isArray(seeds) || !seeds.every((seed) => isWholeFrom0(seed) && seed <= paintSeedMax)) {
    throw new Error(`Patterns must be whole numbers from 0 to ${paintSeedMax}`);
  }
  // Repeats are removed before counting, so 101 entries with one repeat still fit. The first
  // appearance decides the order.
  const distinct = [...new Set(seeds)];
  if (distinct.length > constraintListMax) {
    throw new Error(`An order can name at most ${constraintListMax} patterns here`);
  }
  return distinct.length === 0 ? null : distinct;
}

function checkedAccessories(what: string, entries: Fields[] | null): Fields[] | null {
  if (entries === null) return null;
  if (
    !Array.isArray(entries) ||
    !entries.every((entry) => isObject(entry) && isWholeFrom0(entry.sId))
  ) {
    throw new Error(`Every ${what} needs its definition id`);
  }
  if (entries.length > constraintListMax) {
    throw new Error(`An order can require at most ${constraintListMax} ${what}s here`);
  }
  // Only the definition id goes on; slot and whatever else an entry holds are dropped. Repeated
  // ids stay, and an empty list becomes null.
  return entries.length === 0 ? null : entries.map(({ sId }) => ({ sId }));
}

function floatsEqual(a: number | null, b: number | null): boolean {
  // Null equals only null, so no limit differs from a limit of 0. The values 0.1 and 0.1000000001
  // are 1e-10 apart, inside the tolerance.
  return a === null || b === null ? a === b : Math.abs(a - b) < FLOAT_TOLERANCE;
}

function distinctAscending(seeds: number[] | null): number[] {
  // A Set made from null is empty, so null and [] come out alike. The numeric comparison is needed
  // because the default sort goes by text and would put 10 before 9.
  return [...new Set(seeds)].sort((a, b) => a - b);
}

function definitionIds(entries: Fields[] | null): string[] {
  // Sorting as text is enough, as both sides are sorted the same way. Repeats stay, so one sticker
  // and the same one twice differ in length.
  return (entries ?? []).map((entry) => (isObject(entry) ? String(entry.sId) : '?')).sort();
}

function sameList<Value>(a: Value[], b: Value[]): boolean {
  return a.length === b.length && a.every((value, index) => value === b[index]);
}
