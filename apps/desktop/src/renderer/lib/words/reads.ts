const DOUBTED = 'an empty answer that may be false';
const NO_ANSWER = 'no answer';
const SLOW_DOWN = 'a request to slow down';

/** The codes of a failed read that say something to a person; of the others, that it failed is all. */
const FAULTS: ReadonlyMap<string, string> = new Map([
  ['suspicious-successful-empty-session', DOUBTED],
  ['suspicious-empty-history', DOUBTED],
  ['offer-walk-suspicious-empty', DOUBTED],
  ['rate-limited', SLOW_DOWN],
  ['csfloat-throttled', SLOW_DOWN],
  ['csfloat-timeout', NO_ANSWER],
  ['csfloat-transport', NO_ANSWER],
  ['csfloat-invalid-key', 'a refusal of the key'],
  ['csfloat-forbidden', 'a refusal'],
]);

const CODE = /^[a-z]+(-[a-z]+)+(:\S*)?$/;

/** Why a venue could not be read, to stand behind "after". The engine gives a code or a sentence. */
export function readFaultText(reason: string): string {
  return CODE.test(reason) ? (FAULTS.get(reason) ?? 'an incomplete answer') : reason;
}
