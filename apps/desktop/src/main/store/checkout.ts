/*
 * Runs Steam checkouts in private windows and tells each caller how theirs ended: approved,
 * declined, closed or timed out. Requests wait in a chain of promises, so a window opens only when
 * the checkout before it has finished. While a window is open, the forms posted from it are read
 * for a decision, and whichever comes first, the settled decision, the closing of the window or
 * the timeout, gives the outcome.
 */
import type { Platform } from '#platform/platform.ts';
import type { CheckoutOutcome, CheckoutRequest } from '#shared/engine-process.ts';
import {
  STEAM_CHECKOUT_HOST,
  STEAM_HELP_HOST,
  STEAM_MARKET_HOST,
  STEAM_STORE_DOMAIN,
  STEAM_STORE_HOST,
} from '#shared/hosts.ts';

const CHECKOUT_COOKIE_HOSTS = [
  STEAM_STORE_HOST,
  STEAM_CHECKOUT_HOST,
  STEAM_HELP_HOST,
  STEAM_MARKET_HOST,
];
/** What the addresses begin with to which a decision may be posted. */
const CHECKOUT_POST_URLS = [
  `https://${STEAM_CHECKOUT_HOST}/`,
  `https://${STEAM_STORE_HOST}/checkout/`,
];
/** Steam's page finishes its own business after the decision is posted. */
const CHECKOUT_SETTLE_MS = 1500;

type Windows = Pick<Platform, 'openPrivateWindow'>;

/** Shows one checkout at a time, in the order in which they are asked for. */
export function checkoutQueue(
  platform: Windows,
): (request: CheckoutRequest) => Promise<CheckoutOutcome> {
  let last: Promise<unknown> = Promise.resolve();
  return (request) => {
    // `last` never rejects, because its failure is swallowed below. The caller still sees the
    // failure through `outcome`, while the next checkout starts regardless.
    const outcome = last.then(() => runCheckout(platform, request));
    last = outcome.catch(() => {});
    return outcome;
  };
}

async function runCheckout(
  platform: Windows,
  { url, cookies, timeoutMs }: CheckoutRequest,
): Promise<CheckoutOutcome> {
  if (!isSteamPage(url)) throw new Error('The checkout URL is not a Steam page');
  let decision: CheckoutOutcome | undefined;
  let end: (outcome: CheckoutOutcome) => void = () => {};
  const outcome = new Promise<CheckoutOutcome>((resolve) => {
    end = resolve;
  });
  // Several events may call this, but a promise settles once, so only the first call to `end`
  // counts.
  const endAsDecided = () => end(decision ?? { kind: 'closed' });
  const isWatched = (posted: string) =>
    CHECKOUT_POST_URLS.some((start) => posted.startsWith(start));

  const window = await platform.openPrivateWindow({
    url,
    title: 'Steam checkout',
    width: 940,
    height: 800,
    cookies: CHECKOUT_COOKIE_HOSTS.flatMap((host) =>
      parseSetCookies(cookies).map((cookie) => ({ url: `https://${host}/`, ...cookie })),
    ),
    mayVisit: isSteamPage,
    onPost(posted, form) {
      // A form without a decision keeps the earlier one, and a later decision replaces it.
      if (isWatched(posted)) decision = checkoutDecision(form) ?? decision;
    },
    onPostAnswered(posted) {
      if (decision && isWatched(posted)) setTimeout(endAsDecided, CHECKOUT_SETTLE_MS);
    },
  });
  // The time runs from the opening of the window, so waiting in the queue uses none of it.
  const timer = setTimeout(() => end({ kind: 'timeout' }), timeoutMs);
  // Closing the window before the settling delay is over still answers with the decision already
  // posted.
  void window.ended.then(endAsDecided);
  try {
    return await outcome;
  } finally {
    clearTimeout(timer);
    // Awaited, so that the next checkout in the queue opens only after this window has closed.
    await window.close();
  }
}

function isSteamPage(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  // The dot before the domain matters: without it `notsteampowered.com` would pass as part of
  // `steampowered.com`.
  const isWithin = (domain: string) => hostname === domain || hostname.endsWith(`.${domain}`);
  return protocol === 'https:' && [STEAM_STORE_DOMAIN, STEAM_MARKET_HOST].some(isWithin);
}

function parseSetCookies(texts: string[]): { name: string; value: string }[] {
  return texts.flatMap((text) => {
    const [pair = ''] = text.split(';');
    const equals = pair.indexOf('=');
    // Drops a text without an equals sign (-1) and one without a name (0). `login = a=b ; Path=/`
    // is cut at the first sign and gives `login` with the value `a=b`.
    if (equals < 1) return [];
    return [{ name: pair.slice(0, equals).trim(), value: pair.slice(equals + 1).trim() }];
  });
}

/**
 * Answers undefined for a form that carries neither field, so that other posts are no decision. A
 * transaction id without `approved=1` counts as declined.
 */
function checkoutDecision(form: string): CheckoutOutcome | undefined {
  const fields = new URLSearchParams(form);
  if (!fields.has('approved') && !fields.has('transaction_id')) return undefined;
  return fields.get('approved') === '1'
    ? { kind: 'approved', transactionId: fields.get('transaction_id') }
    : { kind: 'declined' };
}
