import type { Clock } from '#engine/kernel/clock.ts';
import type { Checkout, InGameStorePort } from '#engine/kernel/ports.ts';
import type { CheckoutOutcome } from '#shared/engine-process.ts';
import { errorText } from '#shared/errors.ts';
import type { MutationAnswer } from '#shared/venues/mutation.ts';
import { noteOddAnswer } from '#shared/venues/odd-answers.ts';
import type {
  PriceSheetAnswer,
  StoreAnswer,
  StorePurchaseRequest,
} from '#shared/venues/steam-store.ts';
import { CS2 } from '#shared/venues/steam-web.ts';
import { type GameCoordinatorClient, notConnected, withoutProof } from '../gc/client.ts';
import type { SteamClient } from '../libraries/steam-client.ts';
import { Pending, within } from '../pending.ts';
import type { SteamClientPool } from '../session/client-pool.ts';
import {
  decodeCancel,
  decodeFinalize,
  decodeInit,
  decodeUserData,
  encodeGetUserData,
  encodeInit,
  encodeTransaction,
  gcStoreMessageIds,
  RESULT_OK,
  resultName,
  type StoreMessage,
} from './messages.ts';
import { decodePriceSheet } from './price-sheet.ts';

const responseTimeoutMs = 30_000;
/** For so long an answer that is overdue may still come. */
const OVERDUE_MS = 15 * 60_000;

const EVIDENCE = {
  init: 'StorePurchaseInitResponse named a transaction; nothing is charged or delivered until it is approved and finalised',
  finalize:
    'StorePurchaseFinalizeResponse accepted; the items are proven only by a later inventory observation',
  cancel:
    'StorePurchaseCancelResponse accepted; the reservation returns only on later wallet and inventory evidence',
};

type Step = keyof typeof EVIDENCE;

export class InGameStoreClient implements InGameStorePort {
  /** Where a person approves each open transaction. Steam says it only once. */
  private readonly checkouts = new Map<string, string>();
  /** Until when an account may still hear the answer to a step that it gave up waiting for. */
  private readonly overdueUntilMs = new Map<string, number>();

  constructor(
    private readonly gc: Pick<GameCoordinatorClient, 'client'>,
    private readonly clients: Pick<SteamClientPool, 'getWebSession'>,
    private readonly checkout: Checkout,
    private readonly clock: Clock,
  ) {}

  async getPriceSheet(accountId: string, knownVersion = 0): Promise<PriceSheetAnswer> {
    const steam = this.gc.client(accountId);
    const currency = steam.wallet?.currency ?? 0;
    const message = gcStoreMessageIds.getUserData;
    const { result, version, sheet } = decodeUserData(
      await this.exchange(steam, message, true, () =>
        steam.sendToGC(CS2, message.id, {}, encodeGetUserData(knownVersion, currency)),
      ),
    );
    const observedAt = this.clock.now().toISOString();
    if (sheet.length > 0) {
      return { kind: 'sheet', sheet: decodePriceSheet(sheet, version), currency, observedAt };
    }
    if (knownVersion > 0 && version === knownVersion) {
      return { kind: 'not-modified', version, currency, observedAt };
    }
    if (result === RESULT_OK) noteOddAnswer('CS2 (price sheet)', 'the sheet is missing');
    throw new Error(`StoreGetUserData answered ${resultName(result)} with no price sheet`);
  }

  initPurchase(accountId: string, request: StorePurchaseRequest): Promise<MutationAnswer> {
    return this.send(accountId, 'init', encodeInit(request), (payload) => {
      // The address lets its holder approve, so it stays out of the record.
      const { url, ...raw } = decodeInit(payload);
      const isAccepted = raw.result === RESULT_OK && raw.txnId !== '0';
      if (isAccepted) this.checkouts.set(`${accountId}:${raw.txnId}`, url);
      return answerTo('init', isAccepted, raw);
    });
  }

  async awaitApproval(
    accountId: string,
    txnId: string,
    timeoutMs: number,
  ): Promise<CheckoutOutcome> {
    const url = this.checkouts.get(`${accountId}:${txnId}`);
    if (url === undefined) {
      throw new Error(
        'No checkout is open for this transaction in this process; cancel the purchase and submit it again',
      );
    }
    const { cookies } = await this.clients.getWebSession(accountId);
    return this.checkout.approve({ accountId, txnId, url, cookies, timeoutMs });
  }

  finalizePurchase(accountId: string, txnId: string): Promise<MutationAnswer> {
    return this.end(accountId, txnId, 'finalize', decodeFinalize);
  }

  cancelPurchase(accountId: string, txnId: string): Promise<MutationAnswer> {
    return this.end(accountId, txnId, 'cancel', decodeCancel);
  }

  private end(
    accountId: string,
    txnId: string,
    step: Step,
    decode: (payload: Buffer) => StoreAnswer,
  ): Promise<MutationAnswer> {
    return this.send(accountId, step, encodeTransaction(txnId), (payload) => {
      const raw = decode(payload);
      if (raw.result === RESULT_OK) this.checkouts.delete(`${accountId}:${txnId}`);
      return answerTo(step, raw.result === RESULT_OK, raw);
    });
  }

  private async send(
    accountId: string,
    step: Step,
    body: Buffer,
    judge: (payload: Buffer) => MutationAnswer,
  ): Promise<MutationAnswer> {
    let steam: SteamClient;
    try {
      steam = this.gc.client(accountId);
    } catch {
      return notConnected;
    }
    const message = gcStoreMessageIds[step];
    const key = `${accountId}:${step}`;
    // No answer names its purchase. While an earlier one is overdue, only a reply to this very
    // request can be this purchase's.
    const takesAny = (this.overdueUntilMs.get(key) ?? 0) <= this.clock.now().getTime();
    let payload: Buffer;
    try {
      payload = await this.exchange(steam, message, takesAny, (reply) =>
        steam.sendToGC(CS2, message.id, {}, body, reply),
      );
    } catch (error) {
      this.overdueUntilMs.set(key, this.clock.now().getTime() + OVERDUE_MS);
      return withoutProof(error);
    }
    try {
      return judge(payload);
    } catch (error) {
      return { kind: 'AMBIGUOUS', cause: 'malformed', raw: errorText(error) };
    }
  }

  /** Asks, and waits for the reply or, if it `takesAny`, for any message of the answer's type. */
  private async exchange(
    steam: SteamClient,
    { answerId }: StoreMessage,
    takesAny: boolean,
    ask: (reply: (appId: number, messageType: number, payload: Buffer) => void) => void,
  ): Promise<Buffer> {
    const pending = new Pending<Buffer>();
    const hear = (appId: number, messageType: number, payload: Buffer) => {
      if (appId === CS2 && messageType === answerId) pending.resolve(payload);
    };
    if (takesAny) steam.on('receivedFromGC', hear);
    try {
      ask(hear);
      const tooLate = `GC message ${answerId} timeout after ${responseTimeoutMs}ms`;
      return await within(this.clock, pending.answer, responseTimeoutMs, tooLate);
    } finally {
      steam.off('receivedFromGC', hear);
    }
  }
}

function answerTo(step: Step, isAccepted: boolean, raw: StoreAnswer): MutationAnswer {
  return isAccepted
    ? { kind: 'SUBMITTED', evidence: EVIDENCE[step], raw }
    : { kind: 'DEFINITIVELY_REJECTED', reason: `store-${step}-${resultName(raw.result)}`, raw };
}
