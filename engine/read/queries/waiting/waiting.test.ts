/*
 * Checks what pageWaiting answers as the rows beneath it change. Most tests write listings, offers
 * and sales straight into a fresh test record, and make commands, steps and attempts with the
 * desk's own functions, so that the queries meet the links they join on. They then alter one fact
 * at a time and ask again. The last test drives a simulated desk through its requests instead, to
 * see an offer pass from sent to declined.
 */
import { beforeEach, expect, test } from 'vitest';
import type { StepKind } from '#engine/db/schema/alphabets.ts';
import {
  noon,
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  putRow,
  type TestRecord,
} from '#engine/db/testing.ts';
import type { ActionRow } from '#engine/db/work/actions.ts';
import { finishAttempt, startAttempt } from '#engine/db/work/attempts.ts';
import { adoptCommand, setCommandState } from '#engine/db/work/commands.ts';
import { awaitConfirmationOf } from '#engine/db/work/resolution.ts';
import { insertStep, type StepRow, updateStep } from '#engine/db/work/steps.ts';
import { putAction } from '#engine/db/work/testing.ts';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { pageWaiting } from './pages.ts';

let record: TestRecord;
/**
 * The observation that list() names as the first and last sight of a listing. A test that needs
 * later listings replaces it after moving the clock.
 */
let walk: number;

beforeEach(() => {
  record = openTestRecord();
  putAccount(record, 'anna');
  walk = putObservation(record, 'anna', 'steam-market');
});

/**
 * Reads anew at each call and with the clock as it then stands, so a test can change a row or the
 * time and call it again.
 */
const waiting = () => pageWaiting(record, { accountIds: ['anna'] }, record.now()).rows;

/** A listing that Steam holds back until its seller has confirmed it. */
function list(id: string, values: Record<string, string | number | null> = {}) {
  // The same account and order id key both rows, since the query finds the buyer's price by
  // joining steam_order on them.
  const key = { account_id: 'anna', order_id: id };
  putRow(record, 'venue_order', {
    ...key,
    venue: 'steam',
    side: 'SELL',
    venue_order_id: id,
    hash_name: `Item ${id}`,
    price_cents: 87,
    state: 'PENDING_EXTERNAL',
    opened_at: noon,
    first_seen_obs: walk,
    last_seen_obs: walk,
    ...values,
  });
  putRow(record, 'steam_order', { ...key, buyer_price_cents: 100, raw_bucket: 'ACTIVE' });
}

/**
 * The params go in with the step, while the columns in values are set by an update afterwards, so
 * a case can put the step straight into the state, target or offer it needs.
 */
function hop(commandId: string, kind: StepKind, values: Partial<StepRow> = {}, params = {}) {
  adoptCommand(record, commandId, kind, record.now());
  const input = { commandId, accountId: 'anna', ordinal: 0, now: record.now() };
  const made = insertStep(record, { ...input, kind, params });
  updateStep(record, made.id, values, record.now());
  return made;
}

/**
 * Runs one attempt from start to end. The answer matters, as the queries read from it how a thing
 * is confirmed and under which id.
 */
function send(action: ActionRow, answer: object) {
  const attempt = startAttempt(record, action.id, record.now());
  finishAttempt(record, action.id, attempt, 'SUBMITTED', answer, record.now());
}

/** A price change that Steam wants confirmed. */
function changePrice(listingId: string, values: Partial<StepRow> = {}): StepRow {
  const params = { priceReceiveCents: 1000, currency: 1 };
  const change = hop(
    `price-${listingId}`,
    'EDIT_PRICE',
    { target_id: listingId, ...values },
    params,
  );
  // The price change has to have an action with an attempt: both are inner joins in PRICE_CHANGES,
  // and the step alone would not be found.
  const action = putAction(record, change, 'UPDATE_SELL_LISTING_PRICE');
  send(action, { body: { data: { bRequiresConfirmation: 1, eConfirmationMethod: 1 } } });
  // Comes after the answer. The query takes the change only while its action is in
  // AWAITING_OBSERVATION with a resolution that says a confirmation is due or the change was
  // discarded.
  awaitConfirmationOf(record, action.id, record.now());
  return change;
}

test('a new listing waits with its prices and the command that made it', () => {
  putItem(record, 'anna', 'i1');
  // The listing finds its command by way of this action: the listing names the action, the step
  // LIST has it, and the step belongs to c1.
  const listed = putAction(record, hop('c1', 'LIST', { local_id: 'i1' }), 'CREATE_SELL_LISTING');
  list('1', { local_id: 'i1', action_id: listed.id, currency: 3 });
  // Is no longer PENDING_EXTERNAL, so it must not appear.
  list('sold', { state: 'ENDED_FILLED' });
  // The whole row is compared, which also holds the defaults in place and shows that stepId does
  // not get into the answer.
  expect(waiting()).toEqual([
    {
      kind: 'SELL_LISTING',
      wants: 'confirm',
      accountId: 'anna',
      id: '1',
      hashName: 'Item 1',
      localId: 'i1',
      matchKey: '7:12:4:',
      defIndex: 7,
      paintIndex: 12,
      quality: 4,
      paintWear: 0.05,
      paintSeed: 100,
      buyerPriceCents: 100,
      receiveCents: 87,
      currency: 3,
      currentBuyerPriceCents: null,
      currentReceiveCents: null,
      confirmBy: null,
      counterparty: null,
      saleFailsAt: null,
      items: 1,
      distinctItems: 1,
      waitingSince: noon,
      expiresAt: null,
      observedAt: noon,
      observationComplete: 1,
      commandId: 'c1',
      authority: 'HUMAN',
      actionId: null,
      confirmation: null,
    },
  ]);
});

test('a sent offer tells its first item, and counts the kinds that it gives', () => {
  putRow(record, 'trade_offer', {
    account_id: 'anna',
    offer_id: '77',
    counterparty_steam_id64: '76561198000000009',
    direction: 'SENT',
    state_code: 9,
    status: 'PENDING_CONFIRMATION',
    created_at: noon,
    updated_at: noon,
    first_seen_obs: walk,
    last_seen_obs: walk,
  });
  // Each line has an asset of its own. Whether an item belongs to it depends on whether one with
  // the same asset was put into the record.
  const give = (key: string, values = {}) =>
    putRow(record, 'trade_line', {
      account_id: 'anna',
      line_key: key,
      offer_id: '77',
      side: 'GIVE',
      app_id: 730,
      context_id: '2',
      asset_id: `asset:${key}`,
      class_id: '1',
      instance_id: '0',
      quantity: 1,
      market_hash_name: `Item ${key}`,
      observation_id: walk,
      ...values,
    });
  // Three items of one kind and an asset without an item make four lines of two kinds. The line on
  // the side RECEIVE counts for neither.
  for (const unit of ['i1', 'i2', 'i3']) give(putItem(record, 'anna', unit));
  give('unknown');
  give('wanted', { side: 'RECEIVE' });
  // This step makes the offer a sale's, so it fails an hour after it was made at noon, at 13:00.
  const sending = hop('c1', 'CSFLOAT_SEND', { offer_id: '77' });
  expect(waiting()).toMatchObject([
    {
      kind: 'TRADE_OFFER',
      id: '77',
      localId: 'i1',
      hashName: null,
      matchKey: '7:12:4:',
      items: 4,
      distinctItems: 2,
      counterparty: '76561198000000009',
      saleFailsAt: '2026-03-02T13:00:00.000Z',
      commandId: 'c1',
    },
  ]);
  // No attempt has been answered yet, so nothing says that the confirmation goes by email.
  expect(waiting()).toMatchObject([{ confirmBy: null }]);
  send(putAction(record, sending, 'CSFLOAT_SEND'), { needs_email_confirmation: true });
  expect(waiting()).toMatchObject([{ confirmBy: 'email' }]);
  // Sent with CSFloat's own app, it is known by what CSFloat tells.
  record.raw.exec('UPDATE work_step SET offer_id = NULL');
  // Without the step's offer_id and without a csfloat_trade row, nothing ties the offer to a sale,
  // and there is no time at which it would fail.
  expect(waiting()).toMatchObject([{ saleFailsAt: null }]);
  putRow(record, 'csfloat_trade', {
    account_id: 'anna',
    trade_id: '1',
    listing_id: '2',
    asset_id: 'a1',
    state_word: 'pending',
    seller_steam_id: '76561198000000001',
    data_json: '{"deadlineAt":"2026-03-02T12:30:00.000Z"}',
    observation_id: walk,
    offer_id: '77',
  });
  // The deadline of 12:30 comes before the hour is over at 13:00, so it is the one told.
  expect(waiting()).toMatchObject([{ saleFailsAt: '2026-03-02T12:30:00.000Z' }]);
  // The first line stays first, but has no item any more and falls back to its own name.
  record.raw.exec("DELETE FROM item WHERE local_id = 'i1'");
  expect(waiting()).toMatchObject([{ localId: null, hashName: 'Item i1', matchKey: '' }]);
});

test('a CSFloat sale waits for its seller until an offer is out, or the desk delivers it', () => {
  const seller = record.raw.prepare('SELECT steam_id64 FROM account').pluck().get() as string;
  // The seller is the account itself unless a case says otherwise, because the query keeps only
  // trades in which the account sells.
  const sell = (tradeId: string, state_word: string, told: object, seller_steam_id = seller) =>
    putRow(record, 'csfloat_trade', {
      account_id: 'anna',
      trade_id: tradeId,
      listing_id: tradeId,
      asset_id: tradeId,
      state_word,
      seller_steam_id,
      data_json: JSON.stringify({ createdAt: noon, ...told }),
      observation_id: walk,
    });
  const deadlineAt = '2026-03-02T18:40:00.000Z';
  sell('accepted', 'pending', { deadlineAt, listing: { priceCents: 5000 } });
  sell('new', 'queued', {});
  // Someone else is the seller, so the account has nothing to send.
  sell('bought', 'pending', {}, '76561198000000099');
  // CSFloat says that the offer waits to be confirmed, which is enough to leave the sale out
  // although the record holds no such offer.
  sell('sent', 'pending', { offerState: 9 });
  sell('unwanted', 'pending', { isCancelAsked: true });
  sell('paid', 'verified', {});
  expect(waiting()).toMatchObject([
    { id: 'accepted', wants: 'send', saleFailsAt: deadlineAt, buyerPriceCents: 5000, currency: 1 },
    { id: 'new', wants: 'accept', saleFailsAt: null },
  ]);
  // An open step without a reason means that the desk is at work on the sale, so the person is no
  // longer asked to accept it.
  hop('c1', 'CSFLOAT_ACCEPT', { target_id: 'new' });
  expect(waiting()).toMatchObject([{ id: 'accepted' }]);

  // Its offer may be on Steam, so nobody is told to make another one.
  const reason = 'Send outcome is unresolved; no second offer will be sent';
  // The step has a reason and is past QUEUED, and no offer is recorded for it. It may still have
  // gone out, so the sale stays hidden.
  const sent = { target_id: 'accepted', state: 'AWAITING_OBSERVATION', reason } as const;
  hop('c2', 'CSFLOAT_SEND', sent);
  expect(waiting()).toEqual([]);
  // Back in QUEUED with a reason, the step has sent nothing and is held up, so the sale is the
  // person's again.
  record.raw.exec("UPDATE work_step SET state = 'QUEUED' WHERE target_id = 'accepted'");
  expect(waiting()).toMatchObject([{ id: 'accepted' }]);
});

test('a buy order waits once Steam has named its confirmation', () => {
  // The order shares its action's id, and the query joins the two through action_id.
  const place = (commandId: string, answer: object) => {
    const action = putAction(record, hop(commandId, 'BUY_ORDER_CREATE'), 'CREATE_BUY_ORDER', {
      params: { request: { currency: 3 } },
    });
    const order = { account_id: 'anna', order_id: action.id, venue: 'steam', side: 'BUY' };
    putRow(record, 'venue_order', {
      ...order,
      action_id: action.id,
      hash_name: 'Item',
      price_cents: 200,
      quantity: 3,
      state: 'SUBMITTED',
      opened_at: noon,
    });
    send(action, answer);
    // The state is written directly, after the answer is stored, because BUY_ORDERS wants an
    // action that is READY and awaits its confirmation.
    record.raw
      .prepare(
        "UPDATE action SET state = 'READY', resolution = 'AWAITING_CONFIRMATION' WHERE id = ?",
      )
      .run(action.id);
    return action.id;
  };
  const actionId = place('c1', { need_confirmation: true, confirmation: { confirmation_id: 55 } });
  // Steam asks for a confirmation here but names none, so there is no id to show and the order is
  // left out.
  place('c2', { need_confirmation: true });
  const found = waiting();
  expect(found).toMatchObject([
    { kind: 'BUY_ORDER', id: '55', buyerPriceCents: 200, currency: 3, items: 3, actionId },
  ]);
  // Three pieces of the same item are one kind, which is the default, as the query selects only
  // the quantity.
  expect(found[0]?.distinctItems).toBe(1);
});

test('a price change waits beside the prices it would replace, and is to be declined once it was taken back', () => {
  // The listing itself is OPEN, so the only thing that waits is the change of its price.
  list('1', { state: 'OPEN' });
  const change = changePrice('1', { deadline_at: '2026-03-02T13:00:00.000Z' });
  expect(waiting()).toMatchObject([
    {
      kind: 'LISTING_PRICE_CHANGE',
      id: '1',
      receiveCents: 1000,
      buyerPriceCents: 1150,
      currentReceiveCents: 87,
      currentBuyerPriceCents: 100,
      confirmBy: 'email',
    },
  ]);
  const wants = () => waiting().map((row) => row.wants);
  expect(wants()).toEqual(['confirm']);
  setCommandState(record, change.command_id, 'STOPPED');
  expect(wants()).toEqual(['decline']);
  // The command runs again, so that from here on only the deadline can be the cause of a decline.
  setCommandState(record, change.command_id, 'RUNNING');
  // One hour after noon is exactly 13:00, the deadline. The comparison includes that moment, so
  // the change is already to be declined.
  record.clock.forward(3_600_000);
  expect(wants()).toEqual(['decline']);
  // A stopped step is not among the open states, and the change drops out altogether.
  updateStep(record, change.id, { state: 'STOPPED' }, record.now());
  expect(waiting()).toEqual([]);
});

test('a listing in other money than its price was meant in is to be declined', () => {
  // The price was meant in currency 1, while the listing below stands in 8. Setting the listing
  // back to 1 is all it takes to have it confirmed again.
  const listed = putAction(record, hop('c1', 'LIST', { local_id: 'i1' }), 'CREATE_SELL_LISTING', {
    params: { priceReceiveCents: 500, currency: 1 },
  });
  list('1', { action_id: listed.id, currency: 8 });
  expect(waiting()).toMatchObject([{ wants: 'decline', currency: 8 }]);
  record.raw.exec('UPDATE venue_order SET currency = 1');
  expect(waiting()).toMatchObject([{ wants: 'confirm' }]);
});

test('a listing that its seller has had taken off is to be declined until Steam hears of it', () => {
  putItem(record, 'anna', 'i1');
  list('1', { local_id: 'i1' });
  const delist = (state: StepRow['state']) =>
    hop(`c-${state}`, 'DELIST', { local_id: 'i1', state }, { listingId: '1' });
  // A stopped step to take the listing off does not count, and the listing is still to be
  // confirmed; a failed one does.
  delist('STOPPED');
  expect(waiting()).toMatchObject([{ wants: 'confirm' }]);
  delist('FAILED');
  expect(waiting()).toMatchObject([{ wants: 'decline' }]);
});

test('a confirmation belongs to the listing or to one change of its price', () => {
  list('1');
  const change = changePrice('1');
  // The params say whether the press is meant for the listing or for a change, and for which
  // change. The target id is 1 in both cases and could not tell them apart.
  const confirm = (commandId: string, kind: string, stepId: string) =>
    hop(commandId, 'CONFIRM', { target_id: '1' }, { target: { kind, id: '1' }, stepId });
  const states = () => waiting().map((row) => [row.kind, row.confirmation?.presses ?? null]);
  // Names another change, so it fits neither row: the change has a different step id, and the
  // listing refuses confirmations of that kind.
  confirm('c1', 'LISTING_PRICE_CHANGE', 'an earlier change');
  expect(states()).toEqual([
    ['LISTING_PRICE_CHANGE', null],
    ['SELL_LISTING', null],
  ]);
  // This step has no attempt, so the listing shows 0 presses. Null, as before, means that there is
  // no confirmation step at all.
  confirm('c2', 'SELL_LISTING', 'the listing');
  const pressed = confirm('c3', 'LISTING_PRICE_CHANGE', change.id);
  send(putAction(record, pressed, 'CONFIRM'), {});
  expect(states()).toEqual([
    ['LISTING_PRICE_CHANGE', 1],
    ['SELL_LISTING', 0],
  ]);
  expect(waiting()[0]?.confirmation).toMatchObject({ state: 'QUEUED', lastPressedAt: noon });
});

test('of more than 500 listings the oldest are told, and nothing gives way to them', () => {
  record.transaction(() => {
    for (let index = 0; index < 498; index += 1) list(String(index));
  });
  // Without a first sight it has no time to wait since, so it sorts behind the others.
  list('unseen', { first_seen_obs: null });
  // A second later, so that what the next walk shows counts as newer than the 498.
  record.clock.forward(1000);
  walk = putObservation(record, 'anna', 'steam-market');
  list('late');
  expect(
    waiting()
      .map(({ id }) => id)
      .slice(-2),
  ).toEqual(['late', 'unseen']);
  // These waited equally long, and their ids break the tie as text, which puts 10 ahead of 2.
  expect(
    waiting()
      .map(({ id }) => id)
      .slice(0, 3),
  ).toEqual(['0', '1', '10']);
  // The 501st thing. The one without a time falls off the end, and late sorts before later, as
  // both were first seen by the same walk.
  list('later');
  expect(waiting()).toHaveLength(500);
  expect(waiting().at(-1)?.id).toBe('later');
  // A price change is more urgent than a listing, so it takes the first place although it is the
  // newest.
  changePrice('later');
  expect(waiting()).toHaveLength(500);
  expect(waiting()[0]?.kind).toBe('LISTING_PRICE_CHANGE');
  const { totals } = pageWaiting(record, { accountIds: ['anna'] }, record.now());
  // The totals are counted before the cut: 498 listings, three more and one price change.
  expect(totals).toEqual([{ accountId: 'anna', things: 502 }]);
});

test('a sale whose offer was declined is its seller’s at once, whatever CSFloat still says of it', async () => {
  const { rig, csfloat, trades, submit, look } = await openAnnasDesk();
  const sale = csfloat.buyerBuys('anna', csfloat.list('anna', '101', 500).id);
  await look();
  const operationId = await submit({ type: 'csfloat.deliver', tradeId: sale.id });
  // The delivery is moved on twice, a second apart, before the account is read again.
  for (const _press of ['send', 'tell CSFloat']) {
    await rig.clock.forward(1000);
    await rig.ask({ type: 'csfloat.deliveryRefresh', accountId: 'anna', operationId });
  }
  await rig.ask({ type: 'refresh.now', accountIds: ['anna'] });
  const rows = async () =>
    (await rig.ask({ type: 'waiting.open', accountIds: ['anna'] })).rows.map(({ kind }) => kind);
  // The sale is still open, but its offer waits to be confirmed, so the offer alone is told.
  expect(await rows()).toEqual(['TRADE_OFFER']);
  trades.deny(trades.offers('anna')[0]?.id ?? '');
  // Only the trades are read again. The sale comes back because the recorded end of its offer
  // outweighs the offer state that CSFloat last gave.
  await rig.ask({ type: 'trades.sync', accountId: 'anna' });
  await rig.clock.forward(1000);
  expect(await rows()).toEqual(['CSFLOAT_SALE']);
});
