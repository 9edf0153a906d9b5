import { randomUUID } from 'node:crypto';
import { CsfloatLedger } from '#engine/db/csfloat/csfloat-ledger.ts';
import { obstaclesTo } from '#engine/db/holdings/use-guards.ts';
import { TransferBatches } from '#engine/db/trades/transfer-batches.ts';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { float, STORAGE_UNIT, type SteamItem, steamItem } from '#sandbox/steam/items.ts';
import { Owner } from '#sandbox/steam/owner.ts';
import { isLive, movesOf, TRADE } from '#sandbox/steam/trades/state.ts';
import { STRANGER } from '#sandbox/steam/trades/trades.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { takeOverChance } from './soak.ts';

const MINUTE_MS = 60_000;
const MOVES = 150;
const KILLS_PER_MOVE = 0.03;
const LONGEST_PAUSE_MS = 20 * MINUTE_MS;
const FREE_WITHIN_MS = 60 * MINUTE_MS;
const PRICE_CENTS = 1000;

const RIFLES = [101, 102, 103];

/** Its pattern tells it from all others. */
function rifle(id: number): SteamItem {
  const attributes = { 6: float(282), 7: float(id), 8: float(0.2) };
  return steamItem(String(id), 7, { attributes });
}

/**
 * Three items are listed, stored, sent and sold for some hours, on the desk and on the venues' own
 * pages, while things go wrong. Then the trader takes everything back there. Answers what an hour
 * later still keeps an item from being listed.
 */
export async function courseOfFreeItems(seed: number): Promise<string[]> {
  const giveBack = takeOverChance(new Dice(seed + 1).random);
  const course = new Course(new Dice(seed));
  try {
    return await course.run();
  } finally {
    course.rig.close();
    giveBack();
  }
}

class Course {
  readonly rig = new EngineRig([
    steamAccount('anna', 1, {
      items: [
        ...RIFLES.map((id) => rifle(id)),
        steamItem('900', STORAGE_UNIT, { customName: 'Box' }),
      ],
    }),
    steamAccount('ben', 2, { items: [steamItem('901', STORAGE_UNIT, { customName: 'Box' })] }),
  ]);
  private readonly commandIds: string[] = [];
  private lastAssetId = 1000;

  constructor(private readonly dice: Dice) {}

  async run(): Promise<string[]> {
    const { dice, rig } = this;
    const { market, steam, trades, web } = rig.world;
    trades.state.protectionDays = 0;
    market.account('ben').keepsItems = true;
    await this.open();
    web.misfortune = ({ method }) => {
      if (!dice.chance(method === 'GET' ? 0.04 : 0.2)) return undefined;
      return dice.pick(
        method === 'GET' ? ['lost', 'down', 'old'] : ['lost', 'down', 'silent', 'late', 'garbled'],
      );
    };
    for (let move = 0; move < MOVES; move += 1) {
      this.attempt(dice.pick(Object.values(this.moves)));
      if (dice.chance(0.3)) this.attempt(() => this.answerPhones());
      if (dice.chance(0.2)) this.attempt(() => this.reverseGifts());
      if (dice.chance(0.05)) steam.dropLine(dice.pick(rig.accountIds));
      if (dice.chance(KILLS_PER_MOVE)) {
        await rig.clock.forward(dice.below(3000));
        rig.restart();
        for (const accountId of rig.accountIds) this.ask({ type: 'session.connect', accountId });
      }
      await rig.clock.forward(dice.random() ** 3 * LONGEST_PAUSE_MS);
    }
    web.calmDown();
    steam.behaviour.calmDown();
    for (const commandId of this.commandIds) this.ask({ type: 'command.stop', commandId });
    // What was on its way to a venue may still arrive there.
    for (let look = 0; look < 5; look += 1) {
      this.takeAllBack();
      await rig.clock.forward(2 * MINUTE_MS);
    }
    await rig.clock.forward(FREE_WITHIN_MS);
    for (const name of rig.accountIds) market.account(name).confirms.listings = false;
    const held = this.held();
    return held.length > 0 ? held : this.unlisted();
  }

  /** Both accounts are on Steam and on CSFloat, and all is read. */
  private async open(): Promise<void> {
    const { rig } = this;
    await rig.connect();
    for (const accountId of rig.accountIds) {
      const { apiKey } = rig.world.csfloat.account(accountId);
      await rig.ask({ type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
    }
    await rig.ask({ type: 'refresh.now', accountIds: rig.accountIds });
  }

  /** The desk refuses much of this, and a venue what makes no sense any more. */
  private attempt(move: () => unknown): void {
    try {
      move();
    } catch {}
  }

  private ask(command: RuntimeCommand): void {
    this.rig.send(command).catch(() => {});
  }

  private newId(): string {
    const id = randomUUID();
    this.commandIds.push(id);
    return id;
  }

  /** One of the items, wherever it is now, and what the desk knows it by. */
  private anyItem() {
    const { dice, rig } = this;
    const held = this.items();
    const { accountId, item } = dice.pick(held);
    const localId = rig.database.itemByAssetId(accountId, item.id)?.local_id ?? '';
    return { accountId, localId, assetId: item.id, isStored: item.casketId !== null };
  }

  private items(): { accountId: string; item: SteamItem }[] {
    return this.rig.world.state.accounts.flatMap(({ accountName: accountId, items }) =>
      items
        .filter(({ defIndex }) => defIndex !== STORAGE_UNIT)
        .map((item) => ({ accountId, item })),
    );
  }

  private readonly moves: Record<string, () => unknown> = {
    'take off Steam': () => {
      const accountId = this.dice.pick(this.rig.accountIds);
      const { id } = this.dice.pick(this.activeOn(accountId));
      const chance = this.dice.random();
      if (chance < 0.5) this.ask({ type: 'listing.remove', accountId, listingId: id });
      else if (chance < 0.9) this.world.market.delist(accountId, id);
      else this.sellOnSteam(accountId, id);
    },
    'take off CSFloat': () => {
      const accountId = this.dice.pick(this.rig.accountIds);
      const { id } = this.dice.pick(this.world.csfloat.stall(accountId));
      const chance = this.dice.random();
      if (chance < 0.3) this.world.csfloat.delist(accountId, id);
      else if (chance < 0.6) this.world.csfloat.buyerBuys(accountId, id);
      else this.ask({ type: 'csfloat.cancel', commandId: this.newId(), accountId, listingId: id });
    },
    'list on Steam': () => {
      const { accountId, localId } = this.anyItem();
      const members = [{ accountId, localId, priceReceiveCents: PRICE_CENTS }];
      this.ask({ type: 'command.submit', commandId: this.newId(), kind: 'LIST', members });
    },
    'list on CSFloat': () => {
      const { accountId, localId } = this.anyItem();
      const members = [{ accountId, localId, priceCents: PRICE_CENTS }];
      this.ask({ type: 'csfloat.list', commandId: this.newId(), members });
    },
    'store or retrieve': () => {
      const { accountId, localId, isStored } = this.anyItem();
      const kind = isStored ? 'RETRIEVE' : 'STORE';
      const destinationCasketId = accountId === 'anna' ? '900' : '901';
      const members = [{ accountId, localId, ...(!isStored && { destinationCasketId }) }];
      this.ask({ type: 'command.submit', commandId: this.newId(), kind, members });
    },
    transfer: () => {
      const { accountId, localId } = this.anyItem();
      const destinationAccountId = accountId === 'anna' ? 'ben' : 'anna';
      const commandId = this.newId();
      const members = [{ accountId, localId }];
      const submit = () =>
        this.ask({ type: 'transfer.submit', commandId, destinationAccountId, members });
      const refresh = { destinationAccountId, accountIds: [accountId] };
      this.rig.send({ type: 'transfer.refresh', ...refresh }).then(submit, submit);
    },
    'cancel a transfer': () => {
      const batch = new TransferBatches(this.rig.database).open().at(0);
      if (!batch) return;
      const { command_id: commandId, account_id: accountId } = batch;
      this.ask({ type: 'transfer.cancel', commandId, accountId });
    },
    'deliver a sale': () => {
      const accountId = this.dice.pick(this.rig.accountIds);
      const tradeId = this.world.csfloat.account(accountId).trades.at(-1)?.id ?? '';
      const operationId = new CsfloatLedger(this.rig.database).deliveryOf(accountId, tradeId);
      if (operationId) this.ask({ type: 'csfloat.deliveryRefresh', accountId, operationId });
      else this.ask({ type: 'csfloat.deliver', accountId, commandId: this.newId(), tradeId });
    },
    'stop a command': () =>
      this.ask({ type: 'command.stop', commandId: this.dice.pick(this.commandIds) }),

    // Hands on the venues' own pages, and on the phone.
    'list on Steam by hand': () => {
      const { accountId, assetId, isStored } = this.anyItem();
      const { market } = this.world;
      const isOnSale = market
        .listings(accountId)
        .some((one) => one.assetId === assetId && ['active', 'to-confirm'].includes(one.state));
      if (isOnSale || isStored) return;
      market.list(accountId, { assetId, priceCents: PRICE_CENTS });
    },
    'list on CSFloat by hand': () => {
      const { accountId, assetId, isStored } = this.anyItem();
      const { csfloat } = this.world;
      const isOnSale = csfloat.stall(accountId).some(({ item }) => item.asset_id === assetId);
      if (!isOnSale && !isStored) csfloat.list(accountId, assetId, PRICE_CENTS);
    },
    'change by hand': () => {
      const { accountId, assetId, isStored } = this.anyItem();
      const owner = new Owner(this.world.steam, accountId);
      if (isStored) return;
      if (this.dice.chance(0.5)) owner.sticker(assetId);
      else owner.name(assetId, 'Lucky');
    },
    'store or fetch by hand': () => {
      const { accountId, assetId, isStored } = this.anyItem();
      const owner = new Owner(this.world.steam, accountId);
      if (isStored) void owner.fetch(assetId);
      else void owner.store(assetId, accountId === 'anna' ? '900' : '901');
    },
    'offer to a stranger': () => {
      const { accountId, assetId, isStored } = this.anyItem();
      if (!isStored) this.world.trades.send({ from: accountId, to: STRANGER, gives: [assetId] });
    },
    'be asked by a stranger': () => {
      const { accountId, assetId } = this.anyItem();
      this.world.trades.send({ from: STRANGER, to: accountId, asks: [assetId] });
    },
    'answer an offer': () => {
      const offer = this.dice.pick(this.world.trades.state.offers.filter(isLive));
      if (offer.recipientId === STRANGER) this.world.trades.accept(offer.id);
      else this.world.trades.cancel(offer.id);
    },
  };

  private answerPhones(): void {
    const { market, trades } = this.world;
    for (const accountId of this.rig.accountIds) {
      for (const { id } of market.waiting(accountId)) market.confirm(accountId, id);
      for (const { id } of trades.confirmations(accountId)) trades.confirm(id);
    }
  }

  private activeOn(accountId: string) {
    return this.world.market.listings(accountId).filter(({ state }) => state === 'active');
  }

  /** The trader buys another one, so that there is always something to list. */
  private sellOnSteam(accountId: string, listingId: string): void {
    this.world.market.buyerBuys(accountId, listingId);
    this.lastAssetId += 1;
    this.world.steam.give(accountId, rifle(this.lastAssetId));
  }

  private get world() {
    return this.rig.world;
  }

  /** On Steam's and CSFloat's own pages. What strangers ask for, nobody can take back. */
  private takeAllBack(): void {
    const { csfloat, market, trades } = this.world;
    for (const accountId of this.rig.accountIds) {
      for (const { id } of market.waiting(accountId)) market.decline(accountId, id);
      for (const { id, state } of market.listings(accountId)) {
        if (state === 'active') market.delist(accountId, id);
      }
      for (const { id } of csfloat.stall(accountId)) csfloat.delist(accountId, id);
      for (const { id, state } of csfloat.account(accountId).trades) {
        if (state === 'queued' || state === 'pending') csfloat.endSale(accountId, id);
      }
      for (const offer of trades.offers(accountId)) {
        if (isLive(offer) && offer.senderId !== STRANGER) trades.cancel(offer.id);
      }
    }
    this.reverseGifts();
  }

  /** Within a week, Steam gives back what a stranger has got. */
  private reverseGifts(): void {
    const { trades } = this.world;
    for (const trade of trades.state.trades) {
      const isGone = movesOf(trade).some(({ toId }) => toId === STRANGER);
      if (isGone && trade.status === TRADE.complete) trades.reverse(trade.id);
    }
  }

  private held(): string[] {
    const { database } = this.rig;
    return this.items().flatMap(({ accountId, item }) => {
      const localId = database.itemByAssetId(accountId, item.id)?.local_id;
      if (localId === undefined) return [`${item.id} of ${accountId} is not on record`];
      const obstacles = (['steam-list', 'csfloat-list'] as const).flatMap((use) =>
        obstaclesTo(database, accountId, localId, use),
      );
      const refusals = new Set(obstacles.map(({ refusal }) => refusal));
      return [...refusals].map((refusal) => `${item.id} of ${accountId}: ${refusal}`);
    });
  }

  /** The proof of it: the trader lists them all. */
  private async unlisted(): Promise<string[]> {
    const { rig } = this;
    const items = this.items();
    const members = items.flatMap(({ accountId, item }) => {
      const localId = rig.database.itemByAssetId(accountId, item.id)?.local_id;
      return localId ? [{ accountId, localId, priceReceiveCents: PRICE_CENTS }] : [];
    });
    const commandId = randomUUID();
    await rig.ask({ type: 'command.submit', commandId, kind: 'LIST', members });
    const isListed = ({ accountId, item }: (typeof items)[number]) =>
      this.world.market
        .listings(accountId)
        .some((one) => one.assetId === item.id && one.state === 'active');
    await rig.until(() => items.every(isListed), 30 * MINUTE_MS).catch(() => {});
    return items
      .filter((one) => !isListed(one))
      .map(({ accountId, item }) => `${item.id} of ${accountId} could not be listed`);
  }
}
