import { fieldsOf, wholeOrNull } from '#engine/db/stored-json.ts';

interface CsfloatRefusal {
  status: number;
  code: number | null;
  message: string | null;
}

export function readCsfloatErrorBody(status: number, body: unknown): CsfloatRefusal {
  const { code, message } = fieldsOf(body);
  const isSaid = typeof message === 'string' && message.trim() !== '';
  return { status, code: wholeOrNull(code), message: isSaid ? message.slice(0, 200) : null };
}

export function isCsfloatRateLimited({ status, code }: CsfloatRefusal): boolean {
  return status === 429 || code === 20;
}

type Test = (refusal: CsfloatRefusal) => boolean;

const status =
  (wanted: number): Test =>
  (refusal) =>
    refusal.status === wanted;

/** CSFloat uses one code for many things; the words tell them apart. */
const code =
  (wanted: number, words = ''): Test =>
  (refusal) =>
    refusal.code === wanted && (refusal.message ?? '').toLowerCase().includes(words);

/** The first that fits explains a refusal. */
const csfloatRefusalRules: readonly [Test[], string][] = [
  [
    [status(401), code(1)],
    "CSFloat did not accept this account's API key. Reconnect CSFloat on the account's page under Settings.",
  ],
  [
    [code(17, 'not found in your inventory')],
    "CSFloat cannot see this item in the Steam inventory: it is usually not tradable yet, or CSFloat's copy of the inventory is behind. Refresh eligibility on the account's CSFloat page and list it again.",
  ],
  [
    [code(138)],
    'CSFloat has suspended this account. Its CSFloat page under Settings shows when the suspension ends.',
  ],
  [
    [code(3, 'insufficient balance')],
    "This account's CSFloat balance does not cover the order: the most to pay each, times how many are wanted, is more than it holds. Add funds on CSFloat or ask for less.",
  ],
  [
    [code(6, 'minimum allowed price')],
    "The price is below CSFloat's floor. Raise it and list again.",
  ],
  [
    [code(6, 'only modify listed contracts')],
    'CSFloat no longer holds this listing as listed: it may have sold or been delisted. Refresh the stall before repricing or cancelling it.',
  ],
  [
    [code(4, 'is being traded')],
    'CSFloat still has a trade in flight for this item. Wait for that trade to finish before listing it again.',
  ],
  [
    [code(4, 'able to receive trade offers')],
    'CSFloat believes the buyer can receive trade offers, so it will not end the sale. The Steam send failed for another reason; send the offer again.',
  ],
  [
    [code(4, 'invalid trade ids'), code(15, 'not in pending state')],
    'CSFloat no longer has this trade where the app last saw it. Refresh sales before acting on it.',
  ],
  [
    [status(404)],
    'CSFloat no longer has this listing or trade. Refresh the stall before trying again.',
  ],
  [
    [status(403)],
    "CSFloat does not allow this account to do that. Check the account's readiness on its CSFloat page under Settings.",
  ],
];

/** CSFloat's own words, and behind them what helps. */
export function explainCsfloatRefusal(refusal: CsfloatRefusal, waitMs: number | null): string {
  const coded = refusal.code === null ? '' : `, code ${refusal.code}`;
  const said = refusal.message === null ? '' : `: ${refusal.message}`;
  const head = `CSFloat refused the request (HTTP ${refusal.status}${coded})${said}`;
  const explanation = isCsfloatRateLimited(refusal)
    ? `CSFloat is rate limiting this account and nothing was sent.${csfloatWaitPhrase(waitMs)}`
    : csfloatRefusalRules.find(([tests]) => tests.some((fits) => fits(refusal)))?.[1];
  return explanation === undefined ? head : `${head.replace(/\.$/, '')}. ${explanation}`;
}

function csfloatWaitPhrase(waitMs: number | null): string {
  if (waitMs === null || waitMs <= 0) return ' Try again later.';
  return ` Try again in ${Math.ceil(waitMs / 1000)} seconds.`;
}
