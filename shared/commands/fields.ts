import { z } from 'zod';

// An optional field may be left out; a nullable one must be there and may be null. The two never
// stand for one another, and no field is filled in here: defaults belong to whoever answers.

/**
 * How far a release policy may stop a command. "always" runs whatever it says. "venue" changes
 * something on Steam or CSFloat and ends with a retired version. "local" stops only when a pause
 * names it, as "venue" does too.
 */
export type CommandClass = 'always' | 'venue' | 'local';

/** One command: its type, its class, its fields and no others. */
export function command<Type extends string>(
  type: Type,
  commandClass: CommandClass,
): CommandSchema<Type>;
export function command<Type extends string, Fields extends z.ZodRawShape>(
  type: Type,
  commandClass: CommandClass,
  fields: Fields,
): CommandSchema<Type, Fields>;
export function command(type: string, commandClass: CommandClass, fields: z.ZodRawShape = {}) {
  return z.strictObject({ type: Object.assign(z.literal(type), { commandClass }), ...fields });
}

// biome-ignore lint/complexity/noBannedTypes: a command without fields adds none to its type.
type CommandSchema<Type extends string, Fields extends z.ZodRawShape = {}> = z.ZodObject<
  { type: z.ZodLiteral<Type> & { commandClass: CommandClass } } & Fields,
  z.core.$strict
>;

/**
 * Text of a bounded length, in UTF-16 code units as the window's fields and the engine count it.
 * The validator's own bounds count code points, and would let twice as many emoji through.
 */
export function textOf(minimum: number, maximum: number) {
  return z.string().check(({ value: input, issues }) => {
    const bound = { origin: 'string', inclusive: true, input, continue: true };
    if (input.length < minimum) issues.push({ ...bound, code: 'too_small', minimum });
    if (input.length > maximum) issues.push({ ...bound, code: 'too_big', maximum });
  });
}

/** An ISO-8601 date and time, to the minute or finer, that ends in "Z" or, if allowed, an offset. */
function instantOf(zone: { offset: boolean }) {
  const toTheMinute = z.iso.datetime({ ...zone, precision: z.TimePrecision.Minute });
  return z.union([z.iso.datetime(zone), toTheMinute], { error: 'Invalid ISO datetime' });
}

export const utcInstant = instantOf({ offset: false });
export const instant = instantOf({ offset: true });

/** The engine's id of a Steam account. */
export const accountId = z.string().min(1);

/** A UUID of any version in its hyphenated form. */
export const uuid = z.guid();

/** An item's id where a command changes holdings; reads and CSFloat take it as plain text. */
export const localId = uuid;
export const localIdText = textOf(1, 128);

export const text = z.string().min(1);
export const listingId = textOf(1, 64);
export const marketName = textOf(1, 200);
export const searchText = textOf(0, 200);

export const whole = z.int();
export const atLeastOne = z.int().min(1);
export const fraction = z.number().min(0).max(1);
export const paintSeed = z.int().min(0).max(1000);

export const accountIds = z.array(accountId).refine((ids) => ids.length <= 32, {
  error: 'A view holds 32 accounts at most. Choose one account to see what it has.',
});

/** The accounts that a read or a change covers. */
export const accountScope = accountIds.min(1);

/** Who decided a change; left out, a person did. */
export const authority = z.enum(['HUMAN', 'STRATEGY']);

export const pageSize = z.int().min(1).max(250).optional();

/** `nextCursor` of the page before, handed back as it came. */
export const cursor = textOf(1, 4096).optional();

/** The cursor of reads whose length only the engine bounds. */
export const openCursor = text.optional();

/** Where a page that has no filter begins. */
export const page = { accountIds: accountScope, pageSize, cursor: openCursor };
