import { randomUUID } from 'node:crypto';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { type SteamAccount, steamAccount } from '#sandbox/steam/accounts.ts';
import { containedIn, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { MARKET_CHANGES } from '#sandbox/steam/sites.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import { judgeRecord } from './soak/judge.ts';

const ACCOUNTS = ['anna', 'ben', 'cleo'];
const UNIT = '900000';
const PRICE_CENTS = 25;
const STEP_MS = 200;
const HOUR_MS = 3_600_000;
const LONGEST_WAIT_MS = 3 * HOUR_MS;
/** Steam bars an address that signs in more than a hundred times an hour. */
const STARTS_IN_AN_HOUR = 30;

/** What the game lets one account move: so many at once, and then so many in a second. */
const MOVES = { atOnce: 3, perSecond: 8 };
/** What all accounts of one address may ask Steam's sites, which shut it out at one request a second. */
const LISTINGS = { atOnce: 5, perSecond: 0.65 };

interface BulkReport {
  faults: string[];
  kills: number;
  /** On the engine's clock, from the first press until the last listing is proven. */
  seconds: number;
  /** The storing and the listing at their limits; the retrievals could hide behind the listings. */
  leastSeconds: number;
}

/** Stores all items with one press and lists them from there with another, while the engine dies. */
export async function bulkRun(plan: {
  items: number;
  kills: number;
  seed: number;
}): Promise<BulkReport> {
  const shares = ACCOUNTS.map((_, index) => Math.floor((plan.items + index) / ACCOUNTS.length));
  const rig = new EngineRig(ACCOUNTS.map((name, index) => trader(name, index, shares[index] ?? 0)));
  try {
    const run = new BulkRun(rig, plan.items, plan.kills, new Dice(plan.seed).random);
    const atLimit = (count: number, { atOnce, perSecond }: typeof MOVES) =>
      (count - atOnce) / perSecond;
    const leastSeconds = atLimit(Math.max(...shares), MOVES) + atLimit(plan.items, LISTINGS);
    return { ...(await run.play()), leastSeconds };
  } finally {
    rig.close();
  }
}

function trader(name: string, index: number, count: number): SteamAccount {
  const items = Array.from({ length: count }, (_, item) => steamItem(String(item + 1), 7));
  return steamAccount(name, index + 1, {
    items: [...items, steamItem(UNIT, STORAGE_UNIT, { customName: 'Box' })],
  });
}

class BulkRun {
  /** After how many changes at the venues the engine dies, the next one last. */
  private readonly killsAfter: number[];
  private readonly faults: string[] = [];
  private readonly startsMs: number[] = [];
  private isListing = false;

  constructor(
    private readonly rig: EngineRig,
    private readonly items: number,
    kills: number,
    private readonly random: () => number,
  ) {
    // By what was done and not by the time, or nearly all kills would fall among the listings.
    this.killsAfter = Array.from({ length: kills }, () => random() * 3 * items).sort(
      (a, b) => b - a,
    );
  }

  async play(): Promise<Omit<BulkReport, 'leastSeconds'>> {
    const { rig, faults, items } = this;
    // What Steam puts off and is asked again would hide a listing that is asked for twice.
    for (const name of ACCOUNTS) {
      const account = rig.world.market.account(name);
      account.isGoodDay = true;
      // Where the last look comes just before the phone confirms, the next one comes minutes later.
      account.confirms.listings = this.killsAfter.length > 0;
    }
    rig.world.steamSites.limit(MARKET_CHANGES, Number.POSITIVE_INFINITY);
    const sold = rig.world.web.watch('market-sell');
    await this.signIn();
    await rig.ask({ type: 'refresh.now', accountIds: ACCOUNTS });
    const beganMs = rig.clock.now().getTime();

    const destinations = Object.fromEntries(ACCOUNTS.map((name) => [name, UNIT]));
    await this.press({ kind: 'STORE', destinations });
    if (this.stored() !== items) faults.push(`Only ${this.stored()} items were stored`);
    this.isListing = true;
    await this.press({ kind: 'LIST', priceReceiveCents: PRICE_CENTS });
    const seconds = (rig.clock.now().getTime() - beganMs) / 1000;

    const listings = ACCOUNTS.flatMap((name) => rig.world.market.account(name).listings);
    const right = listings.filter(
      (one) => one.state === 'active' && one.priceCents === PRICE_CENTS,
    );
    if (listings.length !== items || right.length !== items) {
      faults.push(`${listings.length} listings were made, and ${right.length} stand as asked`);
    }
    // Steam would refuse a second listing, but the desk must not even ask for one.
    if (sold.length !== items) faults.push(`${sold.length} listings were asked for`);
    faults.push(...judgeRecord(rig.database, ACCOUNTS));
    return { faults, kills: this.startsMs.length - 1, seconds };
  }

  /** Asks this of every item, and ends when nothing of the command is open any more. */
  private async press(terms: Omit<CommandOf<'command.submit'>, 'type' | 'commandId'>) {
    const { rig } = this;
    const commandId = randomUUID();
    const manifestToken = await this.selectAll();
    await rig.ask({ type: 'command.submit', commandId, manifestToken, ...terms });
    for (let waitedMs = 0; this.isOpen(commandId); waitedMs += STEP_MS) {
      if (waitedMs > LONGEST_WAIT_MS) break;
      await rig.clock.forward(STEP_MS);
      for (const name of ACCOUNTS) rig.world.market.confirm(name);
      await this.killIfDue();
    }
    const { state, observedCompleted } = await rig.ask({ type: 'command.read', commandId });
    if (state !== 'COMPLETE' || observedCompleted !== this.items) {
      this.faults.push(`${terms.kind} ended ${state} with ${observedCompleted} items proven`);
    }
  }

  private async selectAll(): Promise<string> {
    const { rig } = this;
    const { token, revision } = await rig.ask({
      type: 'selection.matching',
      accountIds: ACCOUNTS,
      filter: {},
    });
    const members = ACCOUNTS.map((accountId) => ({
      accountId,
      localId: rig.database.itemByAssetId(accountId, UNIT)?.local_id ?? '',
    }));
    await rig.ask({ type: 'selection.exclude', token, revision, members });
    return token;
  }

  private isOpen(commandId: string): boolean {
    const open = this.rig.database.raw.prepare(
      `SELECT 1 FROM command WHERE id = @commandId AND state IN ('ADMITTED', 'RUNNING')
       UNION ALL
       SELECT 1 FROM work_step
       WHERE command_id = @commandId AND state NOT IN ('DONE', 'FAILED', 'STOPPED')`,
    );
    return open.get({ commandId }) !== undefined;
  }

  private async killIfDue(): Promise<void> {
    const { rig, killsAfter } = this;
    while (killsAfter.length > 0 && this.changes() > (killsAfter.at(-1) ?? 0)) {
      killsAfter.pop();
      await rig.clock.forward(this.random() ** 3 * 2500);
      rig.restart();
      await this.signIn();
    }
  }

  /** Whoever starts the desk again and again has to wait before he signs in once more. */
  private async signIn(): Promise<void> {
    const { rig, startsMs } = this;
    const nowMs = () => rig.clock.now().getTime();
    const barredMs = (startsMs.at(-STARTS_IN_AN_HOUR) ?? 0) + HOUR_MS - nowMs();
    if (barredMs > 0) await rig.clock.forward(barredMs);
    startsMs.push(nowMs());
    await rig.connect();
  }

  private stored(): number {
    const { accounts } = this.rig.world.state;
    return accounts.reduce((sum, { items }) => sum + containedIn(items, UNIT), 0);
  }

  private changes(): number {
    if (!this.isListing) return this.stored();
    const listed = ACCOUNTS.flatMap((name) => this.rig.world.market.account(name).listings);
    return 2 * this.items - this.stored() + listed.length;
  }
}
