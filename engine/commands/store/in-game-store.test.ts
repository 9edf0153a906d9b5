/*
 * Takes purchases in the game's store from the price sheet to paid and delivered items, against a
 * simulated Steam and clock. A purchase is admitted, sent to Steam, shown as a checkout, finalized
 * once approved, and completed when its items are seen; on the way it can be rejected, cancelled
 * or left unresolved. The tests interrupt that path with refusals, lost answers, restarts and an
 * account that plays elsewhere. They judge the outcome by the messages Steam heard, the money held
 * back and the ledger.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { economicEvents } from '#engine/db/ledger/postings.ts';
import { walletEvidence } from '#engine/db/orders/wallet-evidence.ts';
import { idle } from '#engine/kernel/testing/clock.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import type { StoreOperation } from '#sandbox/steam/store/store.ts';
import { write } from '#sandbox/steam/wire/messages.ts';
import type { StorePurchaseLine, StorePurchaseState } from '#shared/answers/store.ts';

const MINUTE_MS = 60_000;
const accountId = 'anna';
/**
 * Two keys cost 498 cents, the sum that most tests expect to see held; five cost 1245, more than
 * the wallet of 1000.
 */
const keys = (quantity: number) => ({
  entryKey: 'community_33_key',
  defIndex: 1394,
  quantity,
  unitPriceCents: 249,
});
const units = { entryKey: 'casket', defIndex: 1201, quantity: 2, unitPriceCents: 199 };
const onSale = { entryKey: 'item 6046', defIndex: 6046, quantity: 1, unitPriceCents: 49 };

let rig: EngineRig;

beforeEach(async () => {
  rig = new EngineRig([steamAccount(accountId, 1, { items: [steamItem('1', 1394)] })]);
  // Set before the account connects, so that the engine doesn't first learn of another balance.
  // The sums below all start from these 1000 cents.
  wallet().balanceCents = 1000;
  await rig.connect();
  await refresh();
});
afterEach(() => rig.close());

/**
 * Looked up on each call, because every test gets a new rig and a stored wallet would belong to an
 * earlier one.
 */
const wallet = () => rig.world.market.account(accountId).wallet;
const refresh = () => rig.ask({ type: 'store.refresh', accountId });
/**
 * The command id serves as the purchase's id as well, so tests can pass one value to the store
 * requests, to a command stop and to the database.
 */
const buy = async (lines: StorePurchaseLine[] = [keys(2)], commandId: string = randomUUID()) =>
  (await rig.ask({ type: 'store.buy', commandId, accountId, lines })).id;
const cancel = (purchaseId: string) => rig.ask({ type: 'store.cancel', accountId, purchaseId });
const carryOn = (purchaseId: string) => rig.ask({ type: 'store.continue', accountId, purchaseId });
const purchase = (id: string) => rig.engine.views.storePurchase(accountId, id);
const reaches = (id: string, state: StorePurchaseState) =>
  rig.until(() => purchase(id)?.state === state);
const heard = (operation: StoreOperation) =>
  rig.world.store.heard.filter((message) => message.operation === operation);
const money = () => walletEvidence(rig.database, accountId, 1);
/**
 * Pairs of quantity and cents for the whole line, so two units at 199 appear as 2 and 398.
 */
const ledger = () =>
  economicEvents(rig.database, accountId).map((row) => [row.quantity, row.amount_cents]);
const arrange: EngineRig['world']['steam']['behaviour']['arrange'] = (...fault) =>
  rig.world.steam.behaviour.arrange(...fault);

async function checkoutOf(id: string) {
  // Matched by transaction id, which the purchase has only after Steam has answered the request;
  // until then no window fits.
  const window = () => rig.checkouts.open.find(({ txnId }) => txnId === purchase(id)?.txnId);
  await rig.until(window);
  return window() ?? expect.unreachable();
}

/**
 * Returns straight after the approval, before anything is paid, so the caller has to wait for the
 * state it needs.
 */
async function approved(lines?: StorePurchaseLine[]) {
  const id = await buy(lines);
  (await checkoutOf(id)).end('approved');
  return id;
}

/** The account plays elsewhere until `playElsewhere` ends it. */
async function loseGame() {
  rig.world.steam.playElsewhere(accountId, 730);
  await rig.clock.forward(1000);
}

async function approvedWithoutGame() {
  // The checkout has to open while the game is still there. Once it is lost the approval can be
  // recorded but not passed on, so the purchase stays in FINALISING.
  const id = await buy();
  const window = await checkoutOf(id);
  await loseGame();
  window.end('approved');
  await reaches(id, 'FINALISING');
  return id;
}

async function restart() {
  // Only the engine begins anew. The simulated Steam keeps its wallet and the messages it has
  // heard, so counts after a restart include those from before.
  rig.restart();
  await rig.connect();
}

test('a purchase is sent as the game sends it, holds its money, and is paid once', async () => {
  const commandId = randomUUID();
  const id = await buy([units], commandId);
  const window = await checkoutOf(id);
  expect(heard('shop-init').map(({ type, body }) => [type, body.toString('hex')])).toEqual([
    [2510, '1801220808b1091002188e03'],
  ]);
  // Two units at 199 hold 398 of the 1000 cents and leave 602 to spend.
  expect(money()).toMatchObject({ reservedCents: 398, availableCents: 602 });
  // Other work of the account does not wait for the person.
  await rig.during(
    rig.engine.context.locks.run(accountId, () => {}),
    1000,
  );
  // The same id with the same terms may be sent again without a second request to Steam, as the
  // count at the end shows. With a price of 198 the terms differ, and the id is turned down.
  await buy([units], commandId);
  await expect(buy([{ ...units, unitPriceCents: 198 }], commandId)).rejects.toThrow(
    'Command id was already used for different terms',
  );

  window.end('approved');
  await reaches(id, 'COMPLETED');
  expect(purchase(id)?.lines).toEqual([{ ...units, observedQuantity: 2 }]);
  // The hold has to go when the wallet itself falls to 602, or the 398 cents would be taken off
  // twice.
  expect([ledger(), wallet().balanceCents, money().reservedCents]).toEqual([[[2, 398]], 602, 0]);
  expect([heard('shop-init').length, rig.database.command(id)?.state]).toEqual([1, 'COMPLETE']);
  await expect(cancel(id)).rejects.toThrow('Purchase is already completed');
  const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect(rows).toMatchObject([{ memberState: 'COMPLETE', hashName: 'casket × 2' }]);
  // The wallet that was read before the purchase no longer says what can be spent.
  await rig.clock.forward(10_000);
  // Forgetting the purchase would give 1000 here, and counting it twice would give 204.
  expect(money().availableCents).toBe(602);
});

test.each<[string, StorePurchaseLine[]]>([
  ['Store price for item 6046 is 49, not 99', [{ ...onSale, unitPriceCents: 99 }]],
  ['Store entry casket appears twice', [units, units]],
  ["Store entry pass is not on this account's price sheet", [{ ...units, entryKey: 'pass' }]],
  ['Insufficient unreserved wallet balance: 1000', [keys(5)]],
])('"%s" writes nothing', async (sentence, lines) => {
  // These fail in the request itself, before a purchase is stored, unlike troubles with Steam,
  // which leave a rejected purchase behind.
  await expect(buy(lines)).rejects.toThrow(sentence);
  expect(rig.engine.views.storePurchases(accountId).rows).toEqual([]);
});

test('only a fresh sheet that could be read is bought from', async () => {
  // Enough to make the sheet that was read before the test stale; the refresh that follows makes
  // it usable again.
  await rig.clock.forward(16 * MINUTE_MS);
  await expect(buy()).rejects.toThrow('requires a fresh complete price sheet (STALE)');
  expect(await refresh()).toMatchObject({ version: 7, currencyLabel: 'USD' });
  expect(heard('shop-sheet').at(-1)?.body.toString('hex')).toBe('0d070000001001');

  rig.world.store.state.version = 8;
  // One byte shorter than the header it should begin with, so reading it must fail.
  rig.world.store.brokenSheet = Buffer.alloc(16);
  await expect(refresh()).rejects.toThrow('a Valve LZMA header is 17 bytes');
  const kept = rig.engine.views.storeSheet(accountId);
  // The last readable sheet stays on view with its version 7 and five entries, but its state now
  // bars buying from it.
  expect(kept).toMatchObject({ version: 7, parseState: 'UNPARSEABLE', entries: { length: 5 } });
  await expect(buy()).rejects.toThrow('Refresh the store price sheet first');
});

test.each([
  [3, { parseState: 'PARSED', currencyLabel: 'EUR' }],
  [2, { parseState: 'UNPARSEABLE' }],
])(
  'a wallet that changed to currency %i is not offered the old prices',
  async (currency, sheet) => {
    // Changed before the restart, so that the engine connects to a wallet already in the new
    // currency. Its sheet must then be read in that currency or count as unparseable; the dollar
    // prices may not stay.
    wallet().currency = currency;
    await restart();
    expect(await refresh()).toMatchObject(sheet);
  },
);

test.each<[string, () => unknown]>([
  [
    'Steam refused the purchase (store-init-Busy)',
    () => rig.world.store.refusals.push('shop-init'),
  ],
  ['Steam never answered the purchase request', () => arrange('shop-init', 'silent')],
  [
    'Circuit open for STORE_PURCHASE_INIT',
    () => {
      const { breaker } = rig.engine.context.governors.forMutation(
        accountId,
        'STORE_PURCHASE_INIT',
      );
      // Failures are fed in until the breaker refuses attempts, which doesn't tie the test to the
      // number it tolerates.
      while (breaker.canAttempt()) breaker.failure();
    },
  ],
])('"%s" rejects a purchase and frees its money', async (sentence, trouble) => {
  // The trouble must be in place before the purchase, which may be sent as soon as it is asked
  // for.
  trouble();
  const id = await buy();
  await reaches(id, 'REJECTED');
  expect([purchase(id)?.error, money().reservedCents]).toEqual([
    expect.stringContaining(sentence),
    0,
  ]);
});

test('a purchase that waits its turn can be cancelled, and is not sent at another price', async () => {
  // Holds the account's turn for a minute without being awaited, so both purchases below are
  // admitted but not sent.
  void rig.engine.context.locks.run(accountId, () => rig.clock.sleep(MINUTE_MS));
  const dearer = await buy();
  Object.assign(rig.world.store.state, { version: 8 });
  // The keys were admitted at 249 and cost 299 once their turn comes. The price has to be compared
  // with the sheet again just before sending, or Steam would be asked at a price that no longer
  // holds.
  for (const offer of rig.world.store.state.offers) offer.prices.USD = 299;
  await refresh();
  const commandId = randomUUID();
  rig.services.inGameStore.queue({ commandId, accountId, lines: [onSale] });
  expect((await cancel(commandId)).error).toBe('Cancelled before anything was sent to Steam');
  // The second purchase was cancelled while the first was still waiting, so a cancel before
  // sending doesn't need the account's turn.
  expect(purchase(dearer)?.state, 'the turn has not come').toBe('ADMITTED');
  await reaches(dearer, 'REJECTED');
  expect(purchase(dearer)?.error).toBe(
    'Store price for community_33_key changed; submit the purchase again',
  );
  expect([heard('shop-init'), money().reservedCents]).toEqual([[], 0]);
});

test.each([
  ['before its turn came', 'ADMITTED', () => rig.clock.sleep(MINUTE_MS)],
  [
    'while its budget had no room',
    'INITIALISING',
    () => {
      const { bucket } = rig.engine.context.governors.forMutation(accountId, 'STORE_PURCHASE_INIT');
      // Empties the budget instead of holding the turn, so the purchase gets one state further, to
      // INITIALISING, and waits there with nothing sent.
      while (bucket.has()) void bucket.take();
    },
  ],
] as const)('a purchase whose engine ended %s is asked for again', async (_when, state, delay) => {
  void rig.engine.context.locks.run(accountId, async () => delay());
  const id = await buy();
  // In both cases the 498 cents are already held, so the restart has a hold to release.
  expect([purchase(id)?.state, money().reservedCents]).toEqual([state, 498]);
  await restart();
  expect(purchase(id)).toMatchObject({
    state: 'REJECTED',
    error: 'The desk stopped before this was sent; ask for it again',
  });
  // Five minutes show that the rejected purchase isn't sent later by itself; a new one then goes
  // out as usual.
  await rig.clock.forward(5 * MINUTE_MS);
  expect([heard('shop-init'), money().reservedCents]).toEqual([[], 0]);
  await buy();
  await rig.until(() => heard('shop-init').length === 1);
});

test('a late answer is not taken for that of the next purchase', async () => {
  arrange('shop-init', 'silent');
  const first = await buy([onSale]);
  // An unanswered request passes through this state before it is rejected, and the next purchase
  // is made in that gap.
  await reaches(first, 'AWAITING_OBSERVATION');
  arrange('shop-init', 'lost');
  const next = await buy();
  await rig.until(() => heard('shop-init').length === 2);
  const late = write('CMsgGCStorePurchaseInitResponse', { result: 1, txn_id: '5', url: 'late' });
  // Given by hand once the second request is out, when an answer meant for the first could be
  // taken for its own. The second must end without a transaction id.
  rig.world.steam.opened.at(-1)?.emit('receivedFromGC', 730, 2511, late);
  await reaches(next, 'REJECTED');
  expect(purchase(next)?.txnId).toBeNull();
});

test.each(['closed', 'approved'] as const)(
  'a checkout that is %s after the cancel changes nothing',
  async (outcome) => {
    const id = await buy();
    const window = await checkoutOf(id);
    expect((await cancel(id)).state).toBe('CANCELLING');
    // The 498 cents stay held while the cancel is under way and come back only when the purchase
    // is cancelled.
    expect(money().availableCents).toBe(502);
    // The person acts in the window after the cancel. Even an approval must not lead to a finalize
    // at that point, and closing must not send a second cancel.
    window.end(outcome);
    await reaches(id, 'CANCELLED');
    expect([heard('shop-cancel').length, heard('shop-finalize').length]).toEqual([1, 0]);
    expect(money().availableCents).toBe(1000);
  },
);

test.each<[string, (id: string) => Promise<unknown>]>([
  ['is declined', async (id) => (await checkoutOf(id)).end('declined')],
  ['is stopped as a command', (commandId) => rig.ask({ type: 'command.stop', commandId })],
  [
    'Steam refuses to cancel, and nobody approved,',
    (id) => {
      // Steam's refusal doesn't keep the purchase open here, since nobody approved it and so
      // nothing can be paid.
      rig.world.store.refusals.push('shop-cancel');
      return cancel(id);
    },
  ],
  [
    'outlived its engine',
    async (id) => {
      // The checkout window is lost with the engine and can't be shown again, so carrying on ends
      // in UNRESOLVED and the person has to cancel.
      await restart();
      await carryOn(id);
      await reaches(id, 'UNRESOLVED');
      expect(purchase(id)?.error).toContain('cancel the purchase and submit it again');
      await cancel(id);
    },
  ],
  [
    'was being cancelled when the engine died',
    async (id) => {
      // Not awaited: the engine is restarted once Steam has heard the cancel. After the restart
      // the purchase must end cancelled without a second message.
      void rig.send({ type: 'store.cancel', accountId, purchaseId: id });
      await rig.until(() => heard('shop-cancel').length > 0);
      await restart();
    },
  ],
])('a purchase that %s ends cancelled, by one cancel', async (_how, end) => {
  const id = await buy();
  await checkoutOf(id);
  await end(id);
  await reaches(id, 'CANCELLED');
  expect([heard('shop-cancel').length, money().availableCents, ledger()]).toEqual([1, 1000, []]);
  // No action may be left ready to run, or a later turn could act on a purchase that is over.
  expect(rig.database.actions(accountId, 'READY')).toEqual([]);
});

test('an approved purchase keeps its money until a cancel gets through', async () => {
  // One refusal for the finalize and one for the first cancel. After an approval and a finalize
  // that was sent, a refused cancel proves nothing, so the 498 cents stay held until the second
  // cancel is accepted.
  rig.world.store.refusals.push('shop-finalize', 'shop-cancel');
  const id = await approved();
  await reaches(id, 'UNRESOLVED');
  await cancel(id);
  await rig.clock.forward(5 * MINUTE_MS);
  expect([purchase(id)?.state, money().reservedCents]).toEqual(['UNRESOLVED', 498]);
  await cancel(id);
  await reaches(id, 'CANCELLED');
});

test('approved after a refused cancel, an unanswered finalize gets its own walks', async () => {
  const id = await buy();
  const window = await checkoutOf(id);
  rig.world.store.refusals.push('shop-cancel');
  arrange('shop-finalize', 'lost');
  await cancel(id);
  window.end('approved');
  await reaches(id, 'AWAITING_OBSERVATION');
  const [need] = rig.services.inGameStore.standingNeeds(accountId);
  // The walk that looks for the items must start after the purchase's latest change. Measured from
  // the earlier cancel, a walk from before the finalize could count and miss what was delivered
  // since.
  expect(need?.startedAfter).toBe(purchase(id)?.updatedAt);
});

test('a checkout that timed out is shown again', async () => {
  const id = await buy();
  // One minute past the ten that an approval may take. The purchase is then shown as blocked
  // rather than ended, so the same one can be carried on and paid.
  await rig.clock.forward(11 * MINUTE_MS);
  expect(purchase(id)?.error).toContain('No approval within 10 minutes');
  const { rows } = await rig.send({ type: 'work.open', accountIds: [accountId] });
  expect(rows).toContainEqual(
    expect.objectContaining({
      commandId: id,
      memberState: 'BLOCKED',
      reason: expect.stringContaining('No approval within 10 minutes'),
    }),
  );
  await carryOn(id);
  (await checkoutOf(id)).end('approved');
  await reaches(id, 'COMPLETED');
});

test('a purchase that is approved while the game is away is finalized when it is back', async () => {
  const id = await approvedWithoutGame();
  await rig.clock.forward(MINUTE_MS);
  // Waiting for the game is not a failure: after a minute the purchase has the same state and no
  // error.
  expect([purchase(id)?.state, purchase(id)?.error]).toEqual(['FINALISING', null]);
  rig.world.steam.playElsewhere(accountId, null);
  await reaches(id, 'COMPLETED');
  expect(heard('shop-finalize')).toHaveLength(1);
});

test.each<[string, (purchaseId: string) => Promise<unknown>]>([
  ['cancelled', cancel],
  ['stopped as a command', (commandId) => rig.ask({ type: 'command.stop', commandId })],
  [
    'cancelled, though Steam refuses that,',
    (id) => {
      // Steam's refusal doesn't matter, because the finalize was never sent. Where it had been
      // sent, a refused cancel leaves the purchase unresolved with its money held.
      rig.world.store.refusals.push('shop-cancel');
      return cancel(id);
    },
  ],
])(
  'an approved purchase that is %s while the game is away is not paid later',
  async (_how, end) => {
    const id = await approvedWithoutGame();
    await end(id);
    expect(purchase(id)?.state).toBe('CANCELLING');
    rig.world.steam.playElsewhere(accountId, null);
    // With the game back both the approval and the cancel could be acted on; the cancel has to
    // win, with no finalize sent.
    await reaches(id, 'CANCELLED');
    expect([heard('shop-finalize'), money().availableCents]).toEqual([[], 1000]);
  },
);

test('an approved purchase that waits for other work of its account is not paid once cancelled', async () => {
  const id = await buy();
  const window = await checkoutOf(id);
  // Keeps the approved purchase from its turn for five minutes. The cancel comes in that time, so
  // whether the purchase is still wanted must be checked when the turn comes and not at the
  // approval.
  void rig.engine.context.locks.run(accountId, () => rig.clock.sleep(5 * MINUTE_MS));
  window.end('approved');
  await reaches(id, 'FINALISING');
  await cancel(id);
  await reaches(id, 'CANCELLED');
  expect([heard('shop-finalize'), money().availableCents]).toEqual([[], 1000]);
});

test('a cancel is kept when the engine dies before the game is back', async () => {
  const id = await approvedWithoutGame();
  void rig.send({ type: 'store.cancel', accountId, purchaseId: id });
  // Lets the engine take in the cancel without moving the clock, so it is stored but can't have
  // been sent when the engine is restarted.
  await idle();
  rig.world.steam.playElsewhere(accountId, null);
  await restart();
  await reaches(id, 'CANCELLED');
  expect(heard('shop-finalize')).toEqual([]);
});

test.each(['left open', 'closed'])(
  'a cancel that waited for the game is sent once it is back, with the checkout %s',
  async (window) => {
    const id = await buy();
    const checkout = await checkoutOf(id);
    await loseGame();
    await cancel(id);
    if (window === 'closed') checkout.end('closed');
    // The cancel is refused once the game is back and the purchase still ends cancelled, as nobody
    // approved it.
    rig.world.store.refusals.push('shop-cancel');
    // Counted after the window may have been closed, so the comparison at the end shows that no
    // further checkout was opened.
    const shown = rig.checkouts.open.length;
    rig.world.steam.playElsewhere(accountId, null);
    await rig.clock.forward(5 * MINUTE_MS);
    expect([purchase(id)?.state, rig.checkouts.open.length]).toEqual(['CANCELLED', shown]);
  },
);

test('a cancel is sent also for an account that nobody has connected since the start', async () => {
  const id = await buy();
  await checkoutOf(id);
  // Without the connect that the helper would add, so the cancel itself has to get the account
  // connected before it can be sent.
  rig.restart();
  await cancel(id);
  await rig.until(() => heard('shop-cancel').length > 0);
});

test('killed between the finalize and its answer, the engine pays once', async () => {
  arrange('shop-finalize', 'late');
  const id = await approved([keys(2), onSale]);
  // The wallet falls before the answer arrives, so at this point Steam has been paid and the
  // engine doesn't know it.
  await rig.until(() => wallet().balanceCents < 1000);
  expect(purchase(id)?.state).toBe('FINALISING');
  await restart();
  await reaches(id, 'COMPLETED');
  // Sending the finalize again after the restart could pay twice. The purchase has to be completed
  // from what is observed, with one posting for each line: 498 for two keys and 49 for the item.
  expect(heard('shop-finalize')).toHaveLength(1);
  expect(ledger()).toEqual([
    [2, 498],
    [1, 49],
  ]);
});

test("Steam's word delivers nothing", async () => {
  // Steam still answers and names two item ids, but nothing reaches the inventory, so the purchase
  // has to keep waiting.
  const give = vi.spyOn(rig.world.steam, 'give').mockImplementation(() => {});
  const id = await approved();
  await rig.clock.forward(5 * MINUTE_MS);
  expect(purchase(id)).toMatchObject({ state: 'AWAITING_OBSERVATION', itemIds: { length: 2 } });
  // Copied before the spy is restored, because restoring it clears the recorded calls; the held
  // items are then handed over for real.
  const held = [...give.mock.calls];
  give.mockRestore();
  for (const item of held) rig.world.steam.give(...item);
  await reaches(id, 'COMPLETED');
});

test.each([
  ['named', () => {}],
  ['brought without a word', () => arrange('shop-finalize', 'silent')],
])("items that another purchase's finalize %s are not this one's", async (_how, trouble) => {
  // The first purchase gets nothing from Steam, while the second buys the same two keys. Their
  // arrival fits both, and it may complete only the second.
  arrange('shop-finalize', 'lost');
  const lost = await approved();
  await reaches(lost, 'AWAITING_OBSERVATION');
  trouble();
  await reaches(await approved(), 'COMPLETED');
  await rig.clock.forward(5 * MINUTE_MS);
  // One posting of 498 and not two: the same items must not settle both purchases, even when Steam
  // never named them.
  expect([purchase(lost)?.state, ledger()]).toEqual(['AWAITING_OBSERVATION', [[2, 498]]]);
  await cancel(lost);
  await reaches(lost, 'CANCELLED');
});

test.each<[string, StorePurchaseState, () => unknown]>([
  ['was never answered', 'REJECTED', () => arrange('shop-init', 'lost')],
  [
    'nobody approved and Steam would not cancel',
    'CANCELLED',
    () => rig.world.store.refusals.push('shop-cancel'),
  ],
])('a purchase that %s is not delivered by items from elsewhere', async (_how, end, trouble) => {
  trouble();
  const id = await buy();
  // Two items of the very kind and number that were bought. Matching by kind alone would complete
  // a purchase that nobody paid for.
  for (const assetId of ['501', '502']) {
    rig.world.steam.give(accountId, steamItem(assetId, keys(1).defIndex));
  }
  if (end === 'CANCELLED') {
    await checkoutOf(id);
    await cancel(id);
  }
  await reaches(id, end);
  expect([ledger(), money().availableCents]).toEqual([[], 1000]);
});

test('purchases come a hundred at a time, until one of them changes', async () => {
  // The 150 purchases hold 7350 cents together, more than the usual 1000, and the engine has to
  // read the new balance before they are queued.
  wallet().balanceCents = 10_000;
  await rig.ask({ type: 'wallet.sync', accountId });
  await rig.ask({ type: 'market.sync', accountId });
  const ids = Array.from({ length: 150 }, () => randomUUID());
  for (const commandId of ids)
    rig.services.inGameStore.queue({ commandId, accountId, lines: [onSale] });
  const page = (cursor?: string | null) =>
    rig.engine.views.storePurchases(accountId, cursor ?? undefined);
  const first = page();
  const second = page(first.nextCursor);
  // They are queued at one moment of the clock, so the id decides their order, highest first. The
  // sort also reorders the array itself, which makes its first id the last row of the second page.
  expect([...first.rows, ...second.rows].map(({ id }) => id)).toEqual(ids.sort().reverse());
  expect([first.rows.length, second.nextCursor]).toEqual([100, null]);
  await rig.clock.forward(1000);
  await cancel(ids[0] ?? '');
  // A cursor is stale once a purchase has changed, even one that was not on the first page, and
  // one that can't be read is treated alike.
  expect([page(first.nextCursor).stalePage, page('no cursor').stalePage]).toEqual([true, true]);
  // Another account's name finds nothing, though the purchase exists.
  expect(rig.engine.views.storePurchase('bert', ids[0] ?? '')).toBeNull();
});
