import { type Clock, HOUR_MS } from './clock.ts';
import type { Log } from './log.ts';
import { Loop } from './loop.ts';
import { askAsMember, type MemberAccess, SignInWatch } from './member.ts';
import type { PriceKeeper } from './price-keeper.ts';
import type { PriceDocument } from './source/price-snapshot.ts';
import type { MarketAnswer, MarketSource } from './source/source.ts';
import type { MarketStore } from './store/store.ts';

/** The maker publishes hourly, and a failure is not worth asking sooner. */
const INTERVAL_MS = HOUR_MS;

interface Collaborators {
  source: Pick<MarketSource, 'prices'>;
  store: MarketStore;
  keeper: PriceKeeper;
  member: MemberAccess;
  clock: Clock;
  /** A new snapshot was stored. */
  onChange(): void;
  log: Log;
}

/** Keeps the members' price snapshot in the store. Whatever fails, the stored one stays whole. */
export class PriceSnapshotRefresher {
  readonly #with: Collaborators;
  readonly #loop: Loop;
  readonly #signIn: SignInWatch;

  constructor(collaborators: Collaborators) {
    this.#with = collaborators;
    this.#loop = new Loop(collaborators.clock, async () => {
      const waitMs = await this.#refresh().catch((error) => {
        collaborators.log('prices refresh failed', error);
        return INTERVAL_MS;
      });
      return Math.max(1000, waitMs);
    });
    this.#signIn = new SignInWatch(collaborators.member);
  }

  start(): void {
    void this.#loop.start();
  }

  stop(): void {
    this.#loop.stop();
  }

  /** A sign-in brings the snapshot at once; the hourly check of the member account does not. */
  grantChanged(): void {
    if (this.#signIn.look()) this.#loop.wake();
  }

  /** One attempt; says how long to wait for the next. */
  async #refresh(): Promise<number> {
    const { source, store, member } = this.#with;
    this.#signIn.look();
    const answer = await askAsMember(member, (bearer) =>
      source.prices({ bearer, etag: store.priceSnapshot('steam')?.etag ?? null }),
    );
    if (!answer || answer.status === 401) return INTERVAL_MS;
    if (answer.status === 429) return (answer.retryAfterSeconds ?? INTERVAL_MS / 1000) * 1000;
    await this.#record(answer);
    return INTERVAL_MS;
  }

  async #record({ status, parsed, etag }: MarketAnswer<PriceDocument>): Promise<void> {
    const { store, keeper, clock, onChange, log } = this.#with;
    const now = clock.now().toISOString();
    if (status === 304) {
      await store.write('touchPriceSnapshot', 'steam', now);
    } else if (parsed.kind === 'ok') {
      const fault = await keeper.keep({ document: parsed.value, fetchedAt: now, etag });
      if (fault === null) onChange();
      else log(`prices: the document did not parse: ${fault}`);
    } else if (parsed.kind === 'absent') {
      log('prices: the API answered 404 for the prices document');
    } else {
      log(`prices: not read: ${parsed.detail}`);
    }
  }
}
