import { hasWords, nameWords, wordedName } from '#shared/items/names.ts';
import { type Comparison, floatChip, type SearchChip } from './chip.ts';
import { WORDS } from './words.ts';

export const FLOAT_KEYWORDS = ['float', 'fl', 'f'];
export const NORM_KEYWORDS = ['nfloat', 'normfloat', 'normalised', 'normalized', 'nf', 'norm'];
export const SEED_KEYWORDS = ['seed', 'pattern', 'paintseed'];

/** A chip and how many tokens it was read from. */
interface Claim {
  chip: SearchChip;
  length: number;
}

/** Reads a chip at one place of the typed tokens, or leaves the place to the next claimer. */
type Claimer = (tokens: readonly string[], index: number) => Claim | null;

const NUMBER = '\\d*\\.?\\d+';
const OPERATOR = '>=|<=|>|<|=';
const IS_NUMBER = new RegExp(`^${NUMBER}$`);
const IS_OPERATOR = new RegExp(`^(?:${OPERATOR})$`);
const RANGE = new RegExp(`^(${NUMBER})-(${NUMBER})$`);
const GLUED = new RegExp(`^([a-z]+)(${OPERATOR})?(${NUMBER})?$`);
const OPERATOR_AND_NUMBER = new RegExp(`^(${OPERATOR})(${NUMBER})$`);
const COMBINING_MARKS = /[\u0300-\u036f]/g;

const isUnit = (value: number) => Number.isFinite(value) && value >= 0 && value <= 1;

/** The form in which typed and stored texts meet. */
export function fold(value: string): string {
  return value
    .normalize('NFKD')
    .replace(COMBINING_MARKS, '')
    .replace(/★/g, ' ')
    .toLowerCase()
    .trim();
}

export function tokenise(text: string): string[] {
  return fold(text)
    .split(/\s+/)
    .filter((token) => token !== '');
}

interface Parsed {
  chips: SearchChip[];
  /** What no claimer took: names of items, units and accounts among it. */
  unclaimed: string[];
}

/**
 * Reads what a text says. A number alone is a pattern, unless it is a word of one of the `names`:
 * "prisma 2 case" asks for no pattern 2.
 */
export function parse(text: string, names: readonly string[] = []): Parsed {
  const tokens = tokenise(text);
  const read = readWith(CLAIMERS, tokens);
  if (names.length === 0 || !read.chips.some(({ kind }) => kind === 'seed')) return read;
  const named = readWith(
    CLAIMERS.filter((claimer) => claimer !== claimNumber),
    tokens,
  );
  const words = nameWords(named.unclaimed.join(' '));
  return names.some((name) => hasWords(wordedName(name), words)) ? named : read;
}

/** Whether a number in the text is a pattern or a word of a name, which only the catalogue knows. */
export function mayNameNumber(text: string): boolean {
  const { chips, unclaimed } = parse(text);
  return unclaimed.length > 0 && chips.some(({ kind }) => kind === 'seed');
}

function readWith(claimers: readonly Claimer[], tokens: readonly string[]): Parsed {
  const chips: SearchChip[] = [];
  const unclaimed: string[] = [];
  for (let index = 0; index < tokens.length; ) {
    const claim = claimAt(claimers, tokens, index);
    if (claim) chips.push(claim.chip);
    else unclaimed.push(tokens[index] ?? '');
    index += claim?.length ?? 1;
  }
  return { chips, unclaimed };
}

interface Predicate {
  op: Comparison;
  value: number;
  length: number;
}

/** Reads "f>0.15" in any of the ways in which it can be spaced. */
function readPredicate(
  tokens: readonly string[],
  index: number,
  keywords: readonly string[],
): Predicate | null {
  const [, keyword = '', gluedOperator, gluedNumber] = GLUED.exec(tokens[index] ?? '') ?? [];
  if (!keywords.includes(keyword)) return null;
  const next = tokens[index + 1] ?? '';
  const afterNext = tokens[index + 2] ?? '';
  if (gluedOperator && gluedNumber) return predicate(gluedOperator, gluedNumber, 1);
  if (gluedOperator && IS_NUMBER.test(next)) return predicate(gluedOperator, next, 2);
  if (IS_OPERATOR.test(next) && IS_NUMBER.test(afterNext)) return predicate(next, afterNext, 3);
  const [, operator, number] = OPERATOR_AND_NUMBER.exec(next) ?? [];
  return operator && number ? predicate(operator, number, 2) : null;
}

function predicate(operator: string, number: string, length: number): Predicate {
  return { op: operator as Comparison, value: Number(number), length };
}

const claimFloat: Claimer = (tokens, index) => {
  const token = tokens[index] ?? '';
  const range = RANGE.exec(token);
  if (range) {
    const [minWear, maxWear] = [Number(range[1]), Number(range[2])];
    if (isUnit(minWear) && isUnit(maxWear) && minWear <= maxWear) {
      const text = `${minWear}-${maxWear}`;
      return { chip: { kind: 'float', text, minWear, maxWear }, length: 1 };
    }
  }
  const [, operator, number] = OPERATOR_AND_NUMBER.exec(token) ?? [];
  if (operator && operator !== '=' && isUnit(Number(number))) {
    return { chip: floatChip(operator as Comparison, Number(number)), length: 1 };
  }
  const read = readPredicate(tokens, index, FLOAT_KEYWORDS);
  return read && isUnit(read.value)
    ? { chip: floatChip(read.op, read.value), length: read.length }
    : null;
};

const claimNorm: Claimer = (tokens, index) => {
  const token = tokens[index] ?? '';
  const read = readPredicate(tokens, index, NORM_KEYWORDS);
  if (read && isUnit(read.value)) {
    const { op, value, length } = read;
    return { chip: { kind: 'norm', text: `${token} ${op} ${value}`, op, value }, length };
  }
  const next = tokens[index + 1] ?? '';
  if (!NORM_KEYWORDS.includes(token) || !IS_NUMBER.test(next) || !isUnit(Number(next))) return null;
  const text = `${token} = ${next}`;
  return { chip: { kind: 'norm', text, op: '=', value: Number(next) }, length: 2 };
};

const claimSeed: Claimer = (tokens, index) => {
  const token = tokens[index] ?? '';
  if (SEED_KEYWORDS.includes(token)) return seedClaim(tokens[index + 1] ?? '', 2);
  return token.startsWith('#') ? seedClaim(token.slice(1), 1) : null;
};

const claimNumber: Claimer = (tokens, index) => seedClaim(tokens[index] ?? '', 1);

function seedClaim(digits: string, length: number): Claim | null {
  if (!/^\d+$/.test(digits) || Number(digits) > 1000) return null;
  const value = Number(digits);
  return { chip: { kind: 'seed', text: String(value), value }, length };
}

function spanAt(tokens: readonly string[], index: number, length: number): string | null {
  return index + length <= tokens.length ? tokens.slice(index, index + length).join(' ') : null;
}

/** The longer span goes first: "market locked" is a lock, "market" alone a place. */
const claimWord: Claimer = (tokens, index) => {
  for (const length of [3, 2, 1]) {
    const span = spanAt(tokens, index, length);
    const word = span === null ? undefined : WORDS.find((one) => one.tokens.includes(span));
    if (word) return { chip: word.chip, length };
  }
  return null;
};

// "norm < 0.1" is a float's place in its range, "norm" alone a quality.
const CLAIMERS: readonly Claimer[] = [claimFloat, claimNorm, claimSeed, claimNumber, claimWord];

function claimAt(
  claimers: readonly Claimer[],
  tokens: readonly string[],
  index: number,
): Claim | null {
  for (const claimer of claimers) {
    const claim = claimer(tokens, index);
    if (claim) return claim;
  }
  return null;
}
