import { sentenceOf } from '../lib/sentence.ts';
import { createStore } from '../lib/store.ts';
import type { WorkRow } from './row.ts';

export interface OutboxItem {
  /** Tells the item from the others of its request. */
  key: string;
  accountId: string;
  localId: string | null;
  name: string;
  imageUrl: string | null;
  receiveCents: number | null;
  currency: number | null;
}

export type OutboxOutcome = { accepted: true } | { accepted: false; reason: string };

export interface OutboxRequest {
  /** The kind of command that the send stands for. */
  kind: string;
  items: readonly OutboxItem[];
  /** Completes once the engine has accepted the command, and fails when it has not. */
  send: () => Promise<unknown>;
  /** Answers true to a refusal that the caller shows itself; the outbox then forgets it. */
  onSettled?: (outcome: OutboxOutcome) => boolean | undefined;
}

interface OutboxSend {
  id: string;
  kind: string;
  items: readonly OutboxItem[];
  state: 'UNSUBMITTED' | 'SUBMITTING' | 'REFUSED';
  queuedAt: string;
  reason: string | null;
}

/** Sends commands one at a time, and keeps each in sight until the engine's own rows show it. */
export class Outbox {
  readonly #handOver: () => Promise<void>;
  readonly #now: () => string;
  readonly #sends = createStore<readonly OutboxSend[]>([]);
  readonly #waiting: { id: string; request: OutboxRequest }[] = [];
  #running = false;

  readonly subscribe = this.#sends.subscribe;
  /** The same list until something changes. */
  readonly snapshot = this.#sends.read;

  /** `handOver` reads open work again and completes once that is shown. */
  constructor(handOver: () => Promise<void>, now = () => new Date().toISOString()) {
    this.#handOver = handOver;
    this.#now = now;
  }

  /** Answers the id of the send. */
  enqueue(request: OutboxRequest): string {
    const { kind, items } = request;
    const id = crypto.randomUUID();
    this.#waiting.push({ id, request });
    this.#sends.publish([
      ...this.snapshot(),
      { id, kind, items, state: 'UNSUBMITTED', queuedAt: this.#now(), reason: null },
    ]);
    void this.#pump();
    return id;
  }

  /** Only what was refused can be dismissed, and only for these accounts: the others are not in sight. */
  dismiss(id: string, accountIds: readonly string[]): void {
    const refused = this.snapshot().find((send) => send.id === id && send.state === 'REFUSED');
    const left = refused?.items.filter(({ accountId }) => !accountIds.includes(accountId)) ?? [];
    if (left.length > 0) this.#patch(id, { items: left });
    else if (refused) this.#remove(id);
  }

  /** What is queued or under way. */
  unanswered(): readonly OutboxItem[] {
    return this.snapshot()
      .filter(({ state }) => state !== 'REFUSED')
      .flatMap(({ items }) => items);
  }

  /** Completes once no send is queued or under way. Whatever ends this window waits for it. */
  drained(): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (this.snapshot().some(({ state }) => state !== 'REFUSED')) return;
        stop();
        resolve();
      };
      const stop = this.subscribe(look);
      look();
    });
  }

  async #pump(): Promise<void> {
    if (this.#running) return;
    const next = this.#waiting.shift();
    if (!next) return;
    const { id, request } = next;
    this.#running = true;
    this.#patch(id, { state: 'SUBMITTING' });
    const outcome = await outcomeOf(request);
    const isTakenBack = settle(request, outcome);
    if (!outcome.accepted) {
      if (isTakenBack) this.#remove(id);
      else this.#patch(id, { state: 'REFUSED', reason: outcome.reason });
    }
    // The next send waits for this one's answer, but not for its hand-over.
    this.#running = false;
    void this.#pump();
    if (!outcome.accepted) return;
    await this.#handOver().catch(() => {});
    this.#remove(id);
  }

  #patch(id: string, change: Partial<OutboxSend>): void {
    this.#sends.publish(
      this.snapshot().map((send) => (send.id === id ? { ...send, ...change } : send)),
    );
  }

  #remove(id: string): void {
    this.#sends.publish(this.snapshot().filter((send) => send.id !== id));
  }
}

async function outcomeOf(request: OutboxRequest): Promise<OutboxOutcome> {
  try {
    await request.send();
    return { accepted: true };
  } catch (error) {
    return { accepted: false, reason: sentenceOf(error) };
  }
}

/** A caller that throws has taken nothing back, and must not hold up the sends behind it. */
function settle(request: OutboxRequest, outcome: OutboxOutcome): boolean {
  try {
    return request.onSettled?.(outcome) === true;
  } catch {
    return false;
  }
}

/** The sends as rows of work, as far as they are about these accounts. */
export function outboxWork(sends: readonly OutboxSend[], accountIds: readonly string[]): WorkRow[] {
  return sends.flatMap(({ id, kind, items, state, queuedAt, reason }) =>
    items
      .filter(({ accountId }) => accountIds.includes(accountId))
      .map(({ key, receiveCents, ...item }) => ({
        ...item,
        commandId: id,
        commandKind: kind,
        commandState: state,
        submittedAt: queuedAt,
        memberId: key,
        memberState: state,
        quantity: 1,
        priceReceiveCents: receiveCents,
        updatedAt: queuedAt,
        reason,
        outbox: true as const,
      })),
  );
}
