const ISO_DAY = /^\d{4}-\d{2}-\d{2}/;
const ZONELESS = /^(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)$/;

/** The milliseconds of a time that somebody else wrote, in UTC where it names no zone; NaN for what is none. */
export function msOfText(text: string): number {
  // Left to itself, the language reads a time without a zone as the computer's own.
  const [, date, time] = ZONELESS.exec(text) ?? [];
  if (date && time) return Date.parse(`${date}T${time}Z`);
  // It also finds a day of 2001 in nearly any text with a number.
  return ISO_DAY.test(text) ? Date.parse(text) : Number.NaN;
}

const msOf = (instant: string | number) =>
  typeof instant === 'number' ? instant : Date.parse(instant);

/**
 * Is it time yet? Whether a wait is over that began at an instant. By a clock that was set back since, it
 * would go on until that instant had come round again, so what counts is how far the two are apart: no
 * wait lasts more than twice as long as it should. An instant that cannot be read was long ago.
 */
export function isTimeYet(since: string | number, lastsMs: number, now: string | number): boolean {
  return !(Math.abs(msOf(now) - msOf(since)) < lastsMs);
}
