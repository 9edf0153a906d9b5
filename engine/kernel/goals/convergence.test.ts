import { expect, test, vi } from 'vitest';
import { endNotApplied } from '#engine/db/orders/endings.ts';
import { observeSteamListings } from '#engine/db/orders/listings.ts';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { marketRef } from '#engine/db/reads/surfaces.ts';
import { evidenceGrade } from '#engine/db/work/evidence.ts';
import { ListingPlanner } from '#engine/db/work/listing-planner.ts';
import { InventoryService } from '#engine/steam/holdings/inventory.ts';
import { lookAt } from '#engine/steam/holdings/looks.ts';
import { StorageService } from '#engine/steam/holdings/storage.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { answerAfter, openSteamContext } from '#sandbox/steam/testing.ts';
import type { EngineContext } from '../context.ts';
import { runMutation } from '../executor/executor.ts';
import { walkersOf } from '../readers.ts';
import { RefreshScheduler } from '../refresh/scheduler.ts';
import { type Walker, walkedTo } from '../refresh/walkers.ts';
import type { Services } from '../services.ts';
import { SettleCoordinator } from '../settle.ts';
import { ConvergenceService } from './convergence.ts';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const UNIT = '100';
const STORED = ['201', '202', '203'] as const;
const [FIRST] = STORED;

/** A market that lists what it is sent, unless it was told to refuse or to be out of reach. */
class PlayedMarket {
  readonly prices = new Map<string, number>();
  sends = 0;
  walks = 0;
  refusal: string | undefined;
  isDown = false;

  constructor(private readonly context: EngineContext) {}

  readonly walk: Walker = async (accountId) => {
    const { database, ports, now } = this.context;
    this.walks += 1;
    const { observationId } = await lookAt(this.context, {
      accountId,
      surface: 'steam-market',
      read: async () => {
        await ports.clock.sleep(100);
        if (this.isDown) throw new Error('Steam answered with status 500');
        return [...this.prices].map(([assetId, priceReceiveCents]) => {
          const asset = { appId: 730, assetId, marketHashName: 'Rifle' };
          const fee = { feeCents: 2, buyerPriceCents: priceReceiveCents + 2, currency: 3 };
          const listing = { listingId: assetId, asset, priceReceiveCents, active: true, ...fee };
          return { listing, bucket: 'ACTIVE' as const };
        });
      },
      judge: ({ length }) => ({ complete: true, totalExpected: length }),
      store: (listings, id) => observeSteamListings(database, accountId, id, listings, now()),
    });
    return walkedTo(database, accountId, observationId);
  };

  readonly sells = { send: (actionId: string) => this.list(actionId) };

  private list(actionId: string) {
    const { database } = this.context;
    const action = database.action(actionId)!;
    return runMutation(this.context, action, async () => {
      this.sends += 1;
      if (this.refusal) return { kind: 'DEFINITIVELY_REJECTED', reason: this.refusal, raw: null };
      const { priceReceiveCents } = database.actionParams<{ priceReceiveCents: number }>(action);
      const item = database.itemByLocalId(action.account_id, action.target_id)!;
      this.prices.set(item.asset_id!, priceReceiveCents);
      return { kind: 'SUBMITTED', evidence: 'accepted', raw: null };
    });
  }

  reconcile({ account_id: accountId }: ObservationRow): void {
    const { database, now } = this.context;
    for (const sent of database.awaitingActionsOfKinds(accountId, ['CREATE_SELL_LISTING'])) {
      const walk = evidenceGrade(database, accountId, marketRef, now(), false, sent);
      if (walk.grade === 'SATISFIED') database.resolveAction(sent, walk.observationId, true, now());
    }
    for (const refused of database.actions(accountId, 'FAILED')) {
      const walk = evidenceGrade(database, accountId, marketRef, now(), true, refused);
      if (walk.grade === 'SATISFIED') endNotApplied(database, refused, walk.observationId, now());
    }
  }
}

/** Anna in the game with three stored rifles, seen so long ago that nothing is known any more. */
async function openDesk({ atHand = 0 } = {}) {
  const items = [
    steamItem(UNIT, STORAGE_UNIT),
    ...STORED.map((id) => steamItem(id, 7, { casketId: UNIT })),
    ...Array.from({ length: atHand }, (_, index) => steamItem(String(1000 + index), 7)),
  ];
  const context = openSteamContext(steamAccount('anna', 1, { items }));
  const { clock, database, world } = context;
  const market = new PlayedMarket(context);
  const inventoryService = new InventoryService(context);
  const storageService = new StorageService(context);
  const services = {
    inventoryService,
    storageService,
    marketService: market,
  } as object as Services;
  const settle = new SettleCoordinator(
    context,
    () => services,
    () => {},
  );
  const reads = new RefreshScheduler(
    context,
    {
      walkers: { ...walkersOf(() => services, database), 'steam-market': market.walk },
      settled: (accountId) => settle.settled(accountId),
      handshake: () => undefined,
      supervises: () => false,
      demand: () => [],
      isBackfilling: () => false,
      sweep: () => {},
    },
    () => {},
  );
  const planner = new ListingPlanner(database);
  const convergence = new ConvergenceService(context, {
    planner,
    settle,
    reads,
    // A walk that begins in the very millisecond of the answer cannot prove a move absent.
    storage: { execute: (id) => storageService.execute(id).finally(() => clock.sleep(1)) },
    market,
  });
  await answerAfter(clock, 5 * SECOND, inventoryService.connectGc('anna'));
  inventoryService.startEventLoop('anna');
  await answerAfter(clock, SECOND, inventoryService.sync('anna'));
  await answerAfter(clock, SECOND, storageService.syncUnits('anna'));
  await answerAfter(clock, 6 * MINUTE, storageService.syncCasket('anna', UNIT));

  const localId = (assetId: string) => database.itemByAssetId('anna', assetId)!.local_id;
  return {
    ...context,
    market,
    planner,
    settle,
    inventoryService,
    storageService,
    convergence,
    want: (assetId: string) => planner.setListingGoal('anna', localId(assetId), 500).id,
    converge: () => answerAfter(clock, 29 * SECOND, convergence.converge('anna')),
    whyAside: (goalId: string) => database.desiredState(goalId)?.suspended_reason,
    inStorage: () => world.account('anna').items.filter(({ casketId }) => casketId).length,
    attempts: () => database.raw.prepare('SELECT COUNT(*) FROM attempt').pluck().get(),
  };
}

test('a stored item is looked at, taken out, listed and proven, and then left alone', async () => {
  const desk = await openDesk();
  desk.want(FIRST);
  expect(await desk.converge()).toMatchObject({ mutations: 2 });
  expect(desk.market.prices).toEqual(new Map([[FIRST, 500]]));
  expect(desk.database.actions('anna')).toMatchObject([
    { kind: 'RETRIEVE_FROM_CASKET', state: 'DONE' },
    { kind: 'CREATE_SELL_LISTING', state: 'DONE' },
  ]);
  desk.convergence.start('anna');
  await desk.clock.forward(20 * MINUTE);
  expect(desk.attempts()).toBe(2);
});

test('what the trader takes off the market is not listed again', async () => {
  const desk = await openDesk();
  const goal = desk.want(FIRST);
  desk.convergence.start('anna');
  await desk.clock.forward(MINUTE);
  desk.market.prices.clear();
  await desk.clock.forward(20 * MINUTE);
  expect(desk.whyAside(goal)).toBe('Listing ended outside this goal; review before relisting');
  expect(desk.market.sends).toBe(1);
});

test('a retrieval that the game lost is proven absent and sent again, twice a tick at most', async () => {
  const desk = await openDesk();
  desk.want(FIRST);
  desk.world.behaviour.arrange('retrieve-item', 'lost', 2);
  expect(await desk.converge()).toMatchObject({ mutations: 2 });
  expect(desk.database.actions('anna')).toMatchObject([{ kind: 'RETRIEVE_FROM_CASKET' }]);
  desk.convergence.start('anna');
  await desk.clock.forward(3 * MINUTE);
  expect(desk.database.actions('anna').map(({ state }) => state)).toEqual(['DONE', 'DONE']);
  expect(desk.attempts()).toBe(4);
});

test('no more items are taken out than the inventory has room for', async () => {
  const desk = await openDesk({ atHand: 997 });
  const goals = STORED.map(desk.want);
  await desk.converge();
  expect(desk.inStorage()).toBe(1);
  expect(desk.market.prices.size).toBe(2);
  expect(goals.map(desk.whyAside).filter(Boolean)).toEqual([
    'Your inventory is full: it holds 1000 items',
  ]);
});

test('a listing that Steam refuses waits for a person, and goes out again on his word', async () => {
  const desk = await openDesk();
  const goal = desk.want(FIRST);
  desk.market.refusal = 'The price is too high.';
  desk.convergence.start('anna');
  await desk.clock.forward(6 * MINUTE);
  expect([desk.whyAside(goal), desk.market.sends]).toEqual(['The price is too high.', 1]);

  desk.market.refusal = undefined;
  desk.database.resolveGoalConflict('anna', goal, 'resume', desk.now());
  await desk.converge();
  expect(desk.market.prices.size).toBe(1);
});

test('a send that the gate refuses puts its goal aside with the reason', async () => {
  const desk = await openDesk();
  const goal = desk.want(FIRST);
  const { breaker } = desk.governors.forMutation('anna', 'RETRIEVE_FROM_CASKET');
  for (let failures = 0; failures < 5; failures += 1) breaker.failure();
  expect(await desk.converge()).toMatchObject({ mutations: 0 });
  expect(desk.whyAside(goal)).toBe('Circuit open for RETRIEVE_FROM_CASKET on anna');
  expect(desk.database.actions('anna', 'READY')).toEqual([]);
});

test('a market that cannot be read is asked once a tick, and nothing is sent on a guess', async () => {
  const desk = await openDesk();
  const goal = desk.want(FIRST);
  desk.market.isDown = true;
  await desk.converge();
  expect([desk.market.walks, desk.attempts(), desk.whyAside(goal)]).toEqual([1, 0, null]);
});

test('work whose proof nobody was told of is found within half a minute, and a resting account is left alone', async () => {
  const desk = await openDesk();
  const { clock, convergence, database, inventoryService, settle, storageService } = desk;
  const judged = vi.spyOn(settle, 'settleNow');
  convergence.start('anna');
  await clock.forward(20 * MINUTE);
  expect(judged).not.toHaveBeenCalled();

  await answerAfter(clock, SECOND, inventoryService.sync('anna'));
  await answerAfter(clock, SECOND, storageService.syncUnits('anna'));
  // As after a restart: the new name is in the record, and its news went to an engine that has ended.
  settle.stop();
  const { id } = storageService.queueRename('anna', UNIT, 'Rifles');
  await answerAfter(clock, SECOND, storageService.execute(id));
  expect(database.action(id)?.state).toBe('AWAITING_OBSERVATION');
  await clock.forward(MINUTE / 2);
  expect(database.action(id)?.state).toBe('DONE');
});

test('an account has one heartbeat, which outlives a failed tick and ends with the engine', async () => {
  const { convergence, clock, database, planner, settle } = await openDesk();
  const ticks = vi.spyOn(settle, 'hold');
  vi.spyOn(planner, 'goals').mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  convergence.start('anna');
  await clock.forward(SECOND);
  convergence.start('anna');
  await clock.forward(MINUTE);
  convergence.stop();
  await clock.forward(MINUTE);
  expect(ticks).toHaveBeenCalledTimes(3);
  expect(database.events('anna').filter(({ kind }) => kind === 'convergence-error')).toMatchObject([
    { payload_json: '{"message":"The disk is full"}' },
  ]);
});
