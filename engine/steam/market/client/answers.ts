import { readPriceChangeAnswer } from '#engine/db/orders/price-changes.ts';
import { fieldsOf } from '#engine/db/stored-json.ts';
import type { AmbiguousAnswer, AmbiguousCause, MutationAnswer } from '#shared/venues/mutation.ts';
import { plainWords } from '#shared/venues/said.ts';
import { isSuccess, type JsonAnswer } from './pages.ts';
import { priceNotNow, purchaseNotNow, saleNotNow, saysNoSuchItem } from './refusals.ts';

// Only what is named here is a refusal. After any other answer Steam may have made the change.

const RESULT = { ok: 1, fail: 2, busy: 10, duplicate: 29, limitExceeded: 84 };
/** Steam's codes for a request that it could not look at now. */
const NOT_NOW = new Set([RESULT.busy, 40, 429]);
const UNDECIDED = 107;

const submitted = (evidence: string, raw: unknown): MutationAnswer => ({
  kind: 'SUBMITTED',
  evidence,
  raw,
});

const ambiguous = (cause: AmbiguousCause, raw: unknown): AmbiguousAnswer => ({
  kind: 'AMBIGUOUS',
  cause,
  raw,
});

const saidIn = (body: unknown) => plainWords(fieldsOf(body).message);

export const refused = (reason: string, raw: unknown = null): MutationAnswer => ({
  kind: 'DEFINITIVELY_REJECTED',
  reason,
  said: saidIn(raw),
  raw,
});

const unknownAnswer = (body: unknown): AmbiguousAnswer => ({
  ...ambiguous(body === null ? 'malformed' : 'unclassified', body),
  said: saidIn(body),
});

export function sellAnswer({ body }: JsonAnswer): MutationAnswer {
  const said = fieldsOf(body);
  if (said.success === true) {
    const waits = said.needs_mobile_confirmation;
    return submitted(waits ? 'awaiting-phone-confirmation' : 'sellitem-accepted', body);
  }
  const message = String(said.message ?? '');
  if (saysNoSuchItem(message)) {
    return refused('item-unavailable-or-unmarketable', body);
  }
  if (message.includes('exceed the maximum wallet balance')) {
    return refused(`wallet-balance-cap: ${saidIn(body)}`, body);
  }
  return { ...unknownAnswer(body), ...saleNotNow(saidIn(body)) };
}

export function removalAnswer(status: number, text: string): MutationAnswer {
  if (!isSuccess(status)) return ambiguous('transport', { status, body: text });
  if (text.trim() === '[]') return submitted('removelisting-http-200', []);
  return ambiguous('unclassified', { status, body: text });
}

/** `continued`: the order was posted before, and Steam may call the confirmed one a duplicate. */
export function buyOrderAnswer({ status, body }: JsonAnswer, continued: boolean): MutationAnswer {
  const said = fieldsOf(body);
  const code = Number(said.success);
  if (code === RESULT.ok || said.need_confirmation === true) {
    const waits = said.need_confirmation;
    return submitted(
      waits ? 'buy-order-awaiting-phone-confirmation' : 'createbuyorder-accepted',
      body,
    );
  }
  if ((code === RESULT.duplicate && continued) || code === UNDECIDED) return unknownAnswer(body);
  if (code === RESULT.fail || code === RESULT.duplicate) return refused(`steam-code-${code}`, body);
  if (NOT_NOW.has(code) || status === 429) return ambiguous('transport', body);
  return { ...unknownAnswer(body), ...purchaseNotNow(code) };
}

export function cancelAnswer({ body }: JsonAnswer): MutationAnswer {
  const code = Number(fieldsOf(body).success);
  if (code === RESULT.ok) return submitted('cancelbuyorder-accepted', body);
  if (code === RESULT.duplicate) return refused('unknown-or-completed-order', body);
  return unknownAnswer(body);
}

const KEPT_CHARACTERS = 2000;

/** Steam's answer to a market action. One that carries `data` is for `judge` to tell. */
export function actionAnswer(
  status: number,
  text: string,
  judge: (data: unknown, raw: JsonAnswer) => MutationAnswer,
): MutationAnswer {
  if (status >= 300 && status < 400) {
    return ambiguous('transport', { status, body: null, redirected: true });
  }
  const raw = { status, body: jsonOrText(text) };
  if (status !== 200) return ambiguous('transport', raw);
  const { data } = fieldsOf(raw.body);
  return data === undefined ? ambiguous('malformed', raw) : judge(data, raw);
}

function jsonOrText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text.slice(0, KEPT_CHARACTERS);
  }
}

export function priceChangeAnswer(
  data: unknown,
  raw: JsonAnswer,
  askedCents: number,
): MutationAnswer {
  const { eResult, eUpdateResult } = fieldsOf(data);
  const isWhole = Number.isInteger(eResult === RESULT.ok ? eUpdateResult : eResult);
  if (!isWhole) return ambiguous('malformed', raw);
  const { venueCode, confirmation, priceReceiveCents, cooldownSeconds } =
    readPriceChangeAnswer(raw);
  if (venueCode === RESULT.ok) {
    if (confirmation !== null) return submitted('price-change-awaiting-confirmation', raw);
    if (priceReceiveCents === askedCents) return submitted('price-updated', raw);
  }
  if (venueCode === RESULT.limitExceeded && cooldownSeconds !== null && cooldownSeconds >= 0) {
    const retryAfterMs = cooldownSeconds * 1000;
    return { kind: 'DEFINITIVELY_REJECTED', reason: 'cooldown', retryAfterMs, raw };
  }
  return { ...ambiguous('unclassified', raw), ...priceNotNow(venueCode) };
}

export function discardAnswer(data: unknown, raw: JsonAnswer): MutationAnswer {
  if (data === RESULT.ok) return submitted('price-change-discarded', raw);
  const { venueCode } = readPriceChangeAnswer(raw);
  return ambiguous(venueCode === null ? 'malformed' : 'unclassified', raw);
}
