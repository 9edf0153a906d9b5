/*
 * Pins which next step the planner picks for one sell goal, and when that step may become an
 * action. Each test starts from the same goal, to list item ak of account anna at 500 cents, set
 * after a look has supplied the evidence. The table bends that start in one way per case and reads
 * the decision through preview. The later tests go through commit, next and setListingGoal to
 * check the action and its event, a goal given up, and the goal's own rules.
 */
import { beforeEach, expect, test } from 'vitest';
import { observeSteamListings } from '../orders/listings.ts';
import { events } from '../reads/events.ts';
import {
  openTestRecord,
  putAccount,
  putItem,
  putObservation,
  type TestRecord,
} from '../testing.ts';
import { type ActionRow, setActionState } from './actions.ts';
import { type GoalRow, resolveGoalConflict, suspendGoal } from './goals.ts';
import { ListingPlanner } from './listing-planner.ts';
import { resolveAction } from './resolution.ts';
import { look, sendAction } from './testing.ts';

const MINUTE = 60_000;
const WEEK = 7 * 24 * 60 * MINUTE;
/**
 * One day after the record's clock starts. The expiry of 9 March checked at the end, less seven
 * days, puts that start at 2 March, 12:00.
 */
const tomorrow = '2026-03-03T12:00:00.000Z';

let record: TestRecord;
let planner: ListingPlanner;
let goal: GoalRow;

beforeEach(() => {
  record = openTestRecord();
  planner = new ListingPlanner(record);
  putAccount(record);
  putItem(record, 'anna', 'ak');
  look(record);
  goal = planner.setListingGoal('anna', 'ak', 500);
});

/**
 * Has no WHERE clause, so it writes to every item. That works because the setup puts only one.
 */
const change = (columns: string) => record.raw.exec(`UPDATE item SET ${columns}`);
/**
 * The cast hides that commit may answer undefined, so use it just where a change is expected to
 * follow.
 */
const commit = () => planner.commit('anna', 'ak') as ActionRow;
const blocked = (reason: string) => ({ kind: 'BLOCKED', reason });

/**
 * The planner compares what the seller receives, not what the buyer pays: 450 here makes a buyer
 * price of 525, yet the refusal speaks of 450c.
 */
function listedAt(priceReceiveCents: number): void {
  const asset = { appId: 730, assetId: 'asset:ak', marketHashName: 'Rifle' };
  const fee = { feeCents: 75, buyerPriceCents: priceReceiveCents + 75, currency: 3, active: true };
  const listing = { listingId: '1', asset, priceReceiveCents, ...fee };
  observeSteamListings(record, 'anna', look(record), [{ listing, bucket: 'ACTIVE' }], record.now());
}

/**
 * The location points at an observation scoped to casket 9, the same casket that casket_id names,
 * so the item's place and its proof agree.
 */
function stored(): void {
  const seen = putObservation(record, 'anna', 'gc-casket', { scope_kind: 'casket', scope_id: '9' });
  change(`location = 'CASKET', casket_id = '9', location_obs = ${seen}`);
}

test.each<[string, () => void, object]>([
  [
    'an item at hand is listed',
    () => {},
    { kind: 'MUTATE', action: 'CREATE_SELL_LISTING', params: { priceReceiveCents: 500 } },
  ],
  [
    'a stored item is taken out first',
    stored,
    { action: 'RETRIEVE_FROM_CASKET', params: { casketId: '9', assetId: 'asset:ak' } },
  ],
  [
    'a stored item that the market would not take stays where it is',
    () => {
      stored();
      change(`tradable_after = '${tomorrow}'`);
    },
    { ...blocked(`Item cannot be sold or traded until ${tomorrow}`), blockedUntil: tomorrow },
  ],
  ['a listing at its price is all it wants', () => listedAt(500), { reason: 'satisfied' }],
  [
    'a listing at another price is left to a person',
    () => listedAt(450),
    blocked('Existing listing at 450c needs review before repricing'),
  ],
  [
    'a listing that was seen long ago is looked for before it is judged',
    () => {
      listedAt(450);
      // Six minutes make the market reading stale, so the listing at 450c is no longer judged. The
      // inventory is then read anew, which leaves the market as the surface to ask for.
      record.clock.forward(6 * MINUTE);
      change(`location_obs = ${look(record, 'gc-inventory')}`);
    },
    { kind: 'OBSERVE', surface: 'steam-market', scope: { kind: 'account' }, because: 'stale' },
  ],
  ['a change under way is waited for', commit, { kind: 'NONE', reason: 'in-flight' }],
  [
    'a price of a week ago is not sent',
    () => record.clock.forward(WEEK),
    blocked('Listing goal expired; review the price before resuming'),
  ],
  [
    'what failed is not tried anew',
    () => setActionState(record, commit().id, 'FAILED', record.now(), 'The price is too high.'),
    blocked('The price is too high.'),
  ],
  [
    'eight sends are enough',
    () => {
      stored();
      // Each round must resolve its action before the next, since one still in flight would make
      // commit answer undefined. Eight rounds leave eight attempts, which reaches the limit.
      for (let sends = 0; sends < 8; sends += 1) {
        resolveAction(record, sendAction(record, commit()), look(record), true, record.now());
      }
    },
    blocked('Goal mutation limit reached'),
  ],
  [
    'what was put aside stays there',
    () => suspendGoal(record, 'anna', goal.id, 'Look at it', record.now(), tomorrow),
    { ...blocked('Look at it'), blockedUntil: tomorrow },
  ],
])('%s', (_case, arrange, decision) => {
  arrange();
  // An array in toMatchObject must match in length too, so this also proves that one goal gives
  // exactly one decision.
  expect(planner.preview('anna')).toMatchObject([
    { ...decision, localId: 'ak', desiredId: goal.id, desiredVersion: 1 },
  ]);
});

test('a step becomes one action of its goal, with the evidence that allowed it', () => {
  const { id, desired_id, resource_key } = commit();
  expect([desired_id, resource_key]).toEqual([goal.id, 'item:ak']);
  // The first action is still in flight on item:ak, so the same call now finds nothing to commit.
  expect(planner.commit('anna', 'ak')).toBeUndefined();
  const told = events(record, 'anna').map((event) => [event.kind, JSON.parse(event.payload_json)]);
  // A listing has five preconditions, and the event keeps the grade of each. Adding one to the
  // list changes this count.
  expect(told).toMatchObject([
    ['goal-step-planned', { actionId: id, because: Array(5).fill({ grade: 'SATISFIED' }) }],
  ]);
});

test('a goal that a person gave up is none', () => {
  suspendGoal(record, 'anna', goal.id, 'Look at it', record.now());
  resolveGoalConflict(record, 'anna', goal.id, 'adopt', record.now());
  // next is asked about the item by name and still answers, while preview walks the current goals
  // and finds none.
  expect(planner.next('anna', 'ak')).toMatchObject({ kind: 'NONE', reason: 'no-goal' });
  expect(planner.preview('anna')).toEqual([]);
});

test('a goal needs an item and a price, and saying it twice does not lengthen its life', () => {
  // Zero fails the test for a positive price, 12.5 the one for whole cents.
  for (const price of [0, 12.5]) {
    expect(() => planner.setListingGoal('anna', 'ak', price)).toThrow(
      'Seller-receives price must be positive integer cents',
    );
  }
  expect(() => planner.setListingGoal('anna', 'awp', 500)).toThrow('Unknown item awp');
  record.clock.forward(MINUTE);
  // The whole row is equal, expiry included, although a minute has passed: the seven days count
  // from the goal's creation.
  expect(planner.setListingGoal('anna', 'ak', 500)).toEqual(goal);
  expect(goal.expires_at).toBe('2026-03-09T12:00:00.000Z');
});
