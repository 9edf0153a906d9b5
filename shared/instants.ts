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
