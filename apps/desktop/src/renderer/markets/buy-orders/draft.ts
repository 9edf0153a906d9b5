/*
 * Turns the filters of an order into editable text and back into the constraints that an edit
 * command carries. Going in, each filter fills its own entries of a draft; coming out, the entries
 * are parsed and the result is either complete constraints or one sentence on the first problem. A
 * separate comparison tells whether two sets of constraints mean the same, whatever their order.
 */
import type { AccessoryChoice } from '#shared/answers/catalogue.ts';
import type { NamedConstraint } from '#shared/answers/named.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { charmOf, decimalText, stickerOf } from './filter-words.ts';

const MAX_SEED = 1000;
/**
 * Accepts "0.", ".5" and "1.000", but not "00.1", "1.01", a sign or an exponent. The range 0 to 1
 * is enforced by this pattern alone.
 */
const FLOAT = /^(0(\.\d*)?|1(\.0*)?|\.\d+)$/;

export type CsfloatConstraints = NonNullable<CommandOf<'csfloat.buyOrderEdit'>['constraints']>;

/** The filters of an order while they are typed. The same pick may stand more than once. */
export interface BuyOrderDraft {
  minFloat: string;
  maxFloat: string;
  seeds: string;
  minCharmPattern: string;
  maxCharmPattern: string;
  stickers: readonly AccessoryChoice[];
  charms: readonly AccessoryChoice[];
}

const EMPTY_DRAFT: BuyOrderDraft = {
  minFloat: '',
  maxFloat: '',
  seeds: '',
  minCharmPattern: '',
  maxCharmPattern: '',
  stickers: [],
  charms: [],
};

export function draftFromFilters(filters: readonly NamedConstraint[] | null): BuyOrderDraft {
  // Assigns onto a copy, so the shared empty draft stays empty. Null filters give the same blank
  // draft as an empty list.
  return Object.assign({ ...EMPTY_DRAFT }, ...(filters ?? []).map(draftOf));
}

function draftOf(filter: NamedConstraint): Partial<BuyOrderDraft> {
  // An absent limit becomes empty text, which is read back as no limit; a limit of 0 keeps its
  // digit.
  const text = (limit: number | null) => (limit === null ? '' : decimalText(limit));
  switch (filter.kind) {
    case 'float':
      return { minFloat: text(filter.min), maxFloat: text(filter.max) };
    case 'pattern':
      return { seeds: filter.seeds.join(', ') };
    case 'stickers':
      return { stickers: filter.stickers.map(stickerOf) };
    case 'charms':
      return { charms: filter.charms.map(charmOf) };
    case 'charm-pattern':
      return { minCharmPattern: text(filter.min), maxCharmPattern: text(filter.max) };
    case 'unrecognised':
      // Leaves no trace in the draft, so constraints built from it do not include such a filter.
      return {};
  }
}

/** Digits alone; NaN for anything else. */
export function wholeNumber(text: string): number {
  // The safe integer check refuses digits that a number cannot hold exactly: 9007199254740993
  // would otherwise silently become 9007199254740992.
  return /^\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) : Number.NaN;
}

const float = (text: string) => (FLOAT.test(text) ? Number(text) : Number.NaN);

/** An empty end is no limit. */
function rangeOf(low: string, high: string, parse: (text: string) => number) {
  const limit = (text: string) => (text.trim() === '' ? null : parse(text.trim()));
  const [min, max] = [limit(low), limit(high)];
  // NaN compares false with everything, so an unreadable end is never also reported as reversed.
  // Null passes both tests.
  return {
    min,
    max,
    isUnreadable: Number.isNaN(min) || Number.isNaN(max),
    isReversed: min !== null && max !== null && min > max,
  };
}

export function constraintsFromDraft(
  draft: BuyOrderDraft,
): { constraints: CsfloatConstraints; problem: null } | { constraints: null; problem: string } {
  const refused = (problem: string) => ({ constraints: null, problem });
  const floats = rangeOf(draft.minFloat, draft.maxFloat, float);
  if (floats.isUnreadable) return refused('A float is a number from 0 to 1, such as 0.15');
  if (floats.isReversed) return refused('The lowest float is above the highest');
  // Splitting leaves empty pieces around leading or trailing separators. Without the filter, " , "
  // would count as unreadable instead of as no patterns.
  const pieces = draft.seeds.split(/[\s,]+/).filter(Boolean);
  const seeds = [...new Set(pieces.map(wholeNumber))];
  // An unreadable piece is NaN, which fails this comparison too, so one check covers both bad text
  // and numbers above the limit.
  if (!seeds.every((seed) => seed <= MAX_SEED)) {
    return refused(`Patterns are whole numbers from 0 to ${MAX_SEED}, separated by commas`);
  }
  const charm = rangeOf(draft.minCharmPattern, draft.maxCharmPattern, wholeNumber);
  if (charm.isUnreadable) return refused('A charm pattern is a whole number');
  if (charm.isReversed) return refused('The lowest charm pattern is above the highest');
  const applied = (picks: readonly AccessoryChoice[]) =>
    picks.length === 0 ? null : picks.map(({ id }) => ({ sId: id }));
  const constraints = {
    minFloat: floats.min,
    maxFloat: floats.max,
    paintSeeds: seeds.length === 0 ? null : seeds,
    minKeychainPattern: charm.min,
    maxKeychainPattern: charm.max,
    appliedStickers: applied(draft.stickers),
    appliedKeychains: applied(draft.charms),
  };
  return { constraints, problem: null };
}

/** Order means nothing. A pattern counts once; a sticker as often as it is asked for. */
export function sameConstraints(left: CsfloatConstraints, right: CsfloatConstraints): boolean {
  // Sorts as numbers; the default sort compares text and would put 10 before 9.
  const ascending = (values: Iterable<number>) => [...values].sort((one, other) => one - other);
  const ids = (list: CsfloatConstraints['appliedStickers']) =>
    ascending((list ?? []).map(({ sId }) => sId));
  // Builds one text per set of constraints. An absent list and an empty one give the same text,
  // while repeated stickers stay, so ids 1, 2 and 1, 2, 2 differ.
  const meaning = (constraints: CsfloatConstraints) =>
    JSON.stringify([
      constraints.minFloat,
      constraints.maxFloat,
      constraints.minKeychainPattern,
      constraints.maxKeychainPattern,
      ascending(new Set(constraints.paintSeeds)),
      ids(constraints.appliedStickers),
      ids(constraints.appliedKeychains),
    ]);
  return meaning(left) === meaning(right);
}
