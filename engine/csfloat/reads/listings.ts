import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import { errorText } from '#shared/errors.ts';
import type { CsfloatListing } from '#shared/venues/csfloat.ts';
import {
  csfloatReadReason,
  isStill,
  type KeyedConnection,
  keyedConnection,
} from '../connection.ts';
import { recordRead } from './observed.ts';

/** Pages of one walk, those before a restart among them. */
const stallPageLimit = 40;
const stallRestartLimit = 2;

/** One pass through the stall. Pages prove a whole only while their total stands still. */
interface Pass {
  startedAt: string;
  listings: Map<string, CsfloatListing>;
  cursors: string[];
  total: number | null;
}

interface StallWalk {
  pages: number;
  pass: Pass;
}

/** Reads an account's stall, and single listings of it. Each answers its observation. */
export class CsfloatListingsReader {
  private readonly ledger: CsfloatLedger;

  constructor(private readonly context: EngineContext) {
    this.ledger = new CsfloatLedger(context.database);
  }

  async syncStall(accountId: string): Promise<number> {
    const asked = keyedConnection(this.context, accountId);
    const walk: StallWalk = { pages: 0, pass: this.newPass() };
    const error = asked?.remote_steam_id
      ? await this.walk(asked, asked.remote_steam_id, walk).catch(errorText)
      : 'not-connected';
    const { startedAt, listings, total } = walk.pass;
    return recordRead(
      this.context,
      {
        accountId,
        surface: 'csfloat-stall',
        generation: error === null ? (asked?.generation ?? null) : null,
        startedAt,
        pagesWalked: walk.pages,
        totalExpected: total,
        error,
      },
      (observationId) => this.ledger.observeStall(accountId, observationId, [...listings.values()]),
    );
  }

  /** Answers why the walk is not whole, or null when it is. */
  private async walk(
    asked: KeyedConnection,
    steamId64: string,
    walk: StallWalk,
  ): Promise<string | null> {
    const { listings: client } = this.context.ports.csfloat;
    const { account_id, credential_ref } = asked;
    let restarts = 0;
    while (walk.pages < stallPageLimit) {
      const { pass } = walk;
      const read = await client.getStallPage(
        account_id,
        credential_ref,
        steamId64,
        pass.cursors.at(-1),
      );
      walk.pages += 1;
      if (read.kind !== 'ok') return csfloatReadReason(read);
      if (!isStill(this.context, asked)) return 'connection-changed';
      const { listings, totalCount, nextCursor } = read.page;
      if (totalCount === null) return 'count-missing-or-changed';
      if (pass.total !== null && pass.total !== totalCount) {
        if (restarts === stallRestartLimit) return 'count-missing-or-changed';
        restarts += 1;
        walk.pass = this.newPass();
        continue;
      }
      pass.total = totalCount;
      for (const listing of listings) {
        if (!pass.listings.has(listing.listingId)) pass.listings.set(listing.listingId, listing);
      }
      if (nextCursor === null) return pass.listings.size === totalCount ? null : 'count-mismatch';
      if (pass.cursors.includes(nextCursor)) return 'repeated-cursor';
      pass.cursors.push(nextCursor);
    }
    return 'page-budget-exhausted';
  }

  private newPass(): Pass {
    return { startedAt: this.context.now(), listings: new Map(), cursors: [], total: null };
  }

  async syncListing(accountId: string, listingId: string): Promise<number> {
    const { ports, now } = this.context;
    const asked = keyedConnection(this.context, accountId);
    if (asked === undefined) throw new Error('Connect CSFloat first');
    const startedAt = now();
    const read = await ports.csfloat.listings.getListing(
      accountId,
      asked.credential_ref,
      listingId,
    );
    const seen = {
      accountId,
      surface: 'csfloat-listing',
      scopeId: listingId,
      generation: asked.generation,
      startedAt,
      pagesWalked: 1,
    };
    if (read.kind !== 'ok' || read.value.listingId !== listingId || !isStill(this.context, asked)) {
      const error = 'CSFloat listing unavailable or connection changed';
      const observationId = recordRead(this.context, { ...seen, error });
      if (read.kind === 'rejected' && read.reason === 'not-found')
        this.ledger.disownListing(accountId, listingId);
      return observationId;
    }
    return recordRead(this.context, seen, (observationId) => {
      this.ledger.publishContract(accountId, read.value, observationId);
    });
  }
}
