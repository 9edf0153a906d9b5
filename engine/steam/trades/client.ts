import { answerOfFailure } from '#engine/kernel/executor/answers.ts';
import { CameToNothing } from '#engine/kernel/executor/send-failures.ts';
import type { TradePort, WebSession } from '#engine/kernel/ports.ts';
import { SteamTurnedAway } from '#engine/kernel/steam-rests.ts';
import { readAnswer, redirectTarget, type WebResponse } from '#engine/kernel/web.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { parseJson } from '#shared/json.ts';
import { accountIdFromSteamId64, steamId64FromAccountId } from '#shared/steam-id.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import type {
  HoldDurations,
  InventoryPart,
  OfferRequest,
  TradeHistoryPage,
  TradeHistoryRequest,
  TradeInventoryPage,
  TradeOffersPage,
  TradeUrl,
} from '#shared/venues/steam-trades.ts';
import { CS2, STEAM_COMMUNITY } from '#shared/venues/steam-web.ts';
import { type SignedInWeb, sendsToLogin } from '../session/signed-in-web.ts';
import { classifyOfferAnswer, type OfferOperation } from './offer-answers.ts';
import {
  CS2_CONTEXT_ID,
  CS2_PROTECTED_CONTEXT_ID,
  isDigits,
  readHistoryPage,
  readHoldDurations,
  readHoldsOfPage,
  readInventoryPage,
  readOffersPage,
} from './pages.ts';

const timeoutMs = 30_000;
const NOTHING_REST_MS = 60_000;
const MOST_REQUESTS_OF_A_READ = 6;
/** Steam refuses pages that are too long, and has not always drawn the line where it is now. */
const INVENTORY_PAGE_SIZE = 1000;
const MOST_ASSETS_OF_AN_OFFER = 200;
const MOST_TRADES_OF_A_PAGE = 500;

const STEAM_ID64 = /^\d{17}$/;
const TRADE_TOKEN = /^[\w-]+$/;
const TRADE_URL = /https:\/\/([\w.-]+)\/tradeoffer\/new\/?\?partner=(\d+)&token=([\w-]+)/g;

/**
 * Steam's trade offers, over the Community and the Web API. Addresses carry access tokens here, so
 * no failure repeats one.
 */
export class TradeClient implements TradePort {
  private asksPageForHolds = false;

  constructor(private readonly web: SignedInWeb) {}

  async getMyTradeUrl(accountId: string): Promise<TradeUrl> {
    const { steamId64 } = await this.web.session(accountId);
    const path = `/profiles/${steamId64}/tradeoffers/privacy`;
    return this.readPage(accountId, path, 'Trade URL', (page) => {
      const links = page.replaceAll('&amp;', '&').matchAll(TRADE_URL);
      for (const [, host, accountNumber = '', token = ''] of links) {
        if (host === STEAM_MARKET_HOST && steamId64FromAccountId(accountNumber) === steamId64) {
          return { steamId64, token };
        }
      }
      throw new Error('Trade URL is absent or belongs to another account');
    });
  }

  async getHoldDurations(
    accountId: string,
    partnerSteamId64: string,
    partnerToken: string,
  ): Promise<HoldDurations> {
    const partner = { steamid_target: partnerSteamId64, trade_offer_access_token: partnerToken };
    if (!this.asksPageForHolds) {
      try {
        const method = 'GetTradeHoldDurations/v1';
        return await this.askApi(accountId, method, partner, readHoldDurations);
      } catch (error) {
        if (!(error instanceof Refused)) throw error;
        // Steam may answer this only to who has an API key.
        this.asksPageForHolds = true;
      }
    }
    const query = `partner=${accountIdFromSteamId64(partnerSteamId64)}&token=${partnerToken}`;
    return this.readPage(accountId, `/tradeoffer/new/?${query}`, 'Hold', readHoldsOfPage);
  }

  async getTradeInventoryPage(
    accountId: string,
    part: InventoryPart,
    cursor?: string,
  ): Promise<TradeInventoryPage> {
    const { steamId64 } = await this.web.session(accountId);
    const query = new URLSearchParams({
      l: 'english',
      count: String(INVENTORY_PAGE_SIZE),
      ...(cursor !== undefined && { start_assetid: cursor }),
    });
    const context = part === 'free' ? CS2_CONTEXT_ID : CS2_PROTECTED_CONTEXT_ID;
    const path = `/inventory/${steamId64}/${CS2}/${context}?${query}`;
    return this.readPage(accountId, path, 'Trade inventory', (page) =>
      readInventoryPage(parseJson(page), context, cursor),
    );
  }

  async getTradeOffersPage(accountId: string, cursor = 0): Promise<TradeOffersPage> {
    const asked = {
      get_sent_offers: '1',
      get_received_offers: '1',
      active_only: '0',
      get_descriptions: '1',
      language: 'english',
      cursor: String(cursor),
    };
    return this.askApi(accountId, 'GetTradeOffers/v1', asked, readOffersPage);
  }

  async getTradeHistoryPage(
    accountId: string,
    { afterTimeSeconds, afterTradeId, maxTrades }: TradeHistoryRequest,
  ): Promise<TradeHistoryPage> {
    if (!Number.isInteger(maxTrades) || maxTrades < 1 || maxTrades > MOST_TRADES_OF_A_PAGE) {
      throw new Error(`maxTrades must be between 1 and ${MOST_TRADES_OF_A_PAGE}`);
    }
    const isFirstPage = afterTradeId === '' && afterTimeSeconds === 0;
    const asked = {
      max_trades: String(maxTrades),
      ...(!isFirstPage && {
        start_after_time: String(afterTimeSeconds),
        start_after_tradeid: afterTradeId,
      }),
      get_descriptions: '1',
      language: 'english',
      include_failed: '1',
      include_total: '1',
    };
    return this.askApi(accountId, 'GetTradeHistory/v1', asked, (body) =>
      readHistoryPage(body, isFirstPage),
    );
  }

  async sendOffer(accountId: string, request: OfferRequest): Promise<MutationAnswer> {
    if (!isSendable(request)) throw new Error('Invalid transfer assets or destination');
    const { give, message, partnerSteamId64, token } = request;
    const query = `partner=${accountIdFromSteamId64(partnerSteamId64)}&token=${token}`;
    const assets = give.map(({ appId, contextId, quantity, assetId }) => ({
      appid: appId,
      contextid: contextId,
      amount: quantity,
      assetid: assetId,
    }));
    return this.change(accountId, 'send', '/tradeoffer/new/', `?${query}`, {
      serverid: '1',
      partner: partnerSteamId64,
      tradeoffermessage: message,
      json_tradeoffer: JSON.stringify({
        newversion: true,
        version: 2,
        me: { assets, currency: [], ready: false },
        them: { assets: [], currency: [], ready: false },
      }),
      captcha: '',
      trade_offer_create_params: JSON.stringify({ trade_offer_access_token: token }),
    });
  }

  async acceptOffer(
    accountId: string,
    offerId: string,
    partnerSteamId64: string,
  ): Promise<MutationAnswer> {
    if (!isDigits(offerId) || !STEAM_ID64.test(partnerSteamId64)) {
      throw new Error('Invalid trade accept identifiers');
    }
    const form = { serverid: '1', tradeofferid: offerId, partner: partnerSteamId64, captcha: '' };
    return this.change(accountId, 'accept', `/tradeoffer/${offerId}/`, '', form);
  }

  async cancelOffer(accountId: string, offerId: string): Promise<MutationAnswer> {
    if (!isDigits(offerId)) throw new Error('Invalid trade offer identifier');
    return this.change(accountId, 'cancel', `/tradeoffer/${offerId}/`, '', {});
  }

  /** Posts the form of an offer's page to the address of that operation, which lies below it. */
  private async change(
    accountId: string,
    operation: OfferOperation,
    page: string,
    query: string,
    form: Record<string, string>,
  ): Promise<MutationAnswer> {
    try {
      const response = await this.web.change(accountId, ({ sessionId }) => ({
        url: `${STEAM_COMMUNITY}${page}${operation}${query}`,
        from: `${page}${query}`,
        posts: 'form',
        body: String(new URLSearchParams({ ...form, sessionid: sessionId })),
        timeoutMs,
        redirect: 'manual',
      }));
      if (redirectTarget(response)) throw new Error('Steam led the request elsewhere');
      return classifyOfferAnswer(operation, response.status, parseJson(response.body));
    } catch (error) {
      if (error instanceof CameToNothing) {
        // Each try of an offer is an action of its own, so its pauses would never grow.
        return { ...answerOfFailure(error), retryAfterMs: error.retryAfterMs ?? NOTHING_REST_MS };
      }
      const raw = { operation, error: 'trade-transport-failed' };
      return { kind: 'AMBIGUOUS', cause: 'transport', raw };
    }
  }

  private async readPage<Value>(
    accountId: string,
    path: string,
    what: string,
    read: (page: string) => Value,
  ): Promise<Value> {
    const from = '/my/tradeoffers/';
    const response = await this.web.read(accountId, (session) =>
      this.web.getPage(session, {
        url: `${STEAM_COMMUNITY}${path}`,
        from,
        timeoutMs,
        checkRedirect,
      }),
    );
    if (sendsToLogin(response)) {
      throw new Error(
        'Steam Community sent a trade read to sign-in; the web session was not accepted',
      );
    }
    const page = bodyOf(response, `${what} read`);
    return readAnswer(`Steam (${what})`, response, () => read(page));
  }

  private async askApi<Value>(
    accountId: string,
    method: string,
    parameters: Record<string, string>,
    read: (body: unknown) => Value,
  ): Promise<Value> {
    const response = await this.web.read(accountId, (session) => {
      const query = new URLSearchParams({ access_token: accessTokenOf(session), ...parameters });
      return this.web
        .askApi(session, `https://${STEAM_API_HOST}/IEconService/${method}/?${query}`, timeoutMs)
        .catch((error) => {
          if (error instanceof SteamTurnedAway) throw error;
          throw new Error(`${method} transport failed`);
        });
    });
    const body = bodyOf(response, method);
    return readAnswer(`Steam (${method})`, response, () => read(jsonOf(body, method)));
  }
}

function jsonOf(body: string, method: string): unknown {
  try {
    return body.trim() === '' ? null : JSON.parse(body);
  } catch {
    throw new Error(`${method} returned a malformed body`);
  }
}

/** Steam does not answer that to this account. */
class Refused extends Error {}

function bodyOf({ status, body }: WebResponse, request: string): string {
  if (status === 401 || status === 403) throw new Refused(`${request} failed: HTTP ${status}`);
  if (status < 200 || status > 299) throw new Error(`${request} failed: HTTP ${status}`);
  return body;
}

function checkRedirect(target: URL, asked: readonly URL[]): void {
  if (target.origin !== STEAM_COMMUNITY) {
    throw new Error('Steam Community redirected a trade read off the Community');
  }
  if (asked.length < MOST_REQUESTS_OF_A_READ) return;
  const paths = [...asked, target].map(({ pathname }) => pathname).join(' → ');
  throw new Error(`Steam Community redirected a trade read too many times (${paths})`);
}

/** The Web API takes the token that the Community keeps in a cookie, behind the SteamID64. */
function accessTokenOf({ cookies }: WebSession): string {
  const name = /^\s*steamLoginSecure\s*=([^;]*)/;
  const value = cookies.map((cookie) => name.exec(cookie)?.[1]).find((one) => one !== undefined);
  const token = decodeURIComponent(value?.trim() ?? '').replace(/^.*?\|\|/, '');
  if (!token.includes('.')) throw new Error('No steamLoginSecure access token in the web session');
  return token;
}

function isSendable({ give, partnerSteamId64, token }: OfferRequest): boolean {
  return (
    STEAM_ID64.test(partnerSteamId64) &&
    TRADE_TOKEN.test(token) &&
    give.length >= 1 &&
    give.length <= MOST_ASSETS_OF_AN_OFFER &&
    new Set(give.map(({ assetId }) => assetId)).size === give.length &&
    give.every(
      ({ appId, contextId, assetId, quantity }) =>
        appId === CS2 &&
        contextId === CS2_CONTEXT_ID &&
        isDigits(assetId) &&
        Number.isSafeInteger(quantity) &&
        quantity >= 1,
    )
  );
}
