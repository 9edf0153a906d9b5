/*
 * Pins down the rules that turn inventory rows into actions, selections and commands, without
 * opening a window. Made-up holdings are judged against a context of accounts; each verdict then
 * yields reasons, retrieval chains and venues, and several verdicts are joined into what a whole
 * selection may do. Other tests build selections from presses, single rows or pages, or start from
 * a frozen one, and compare what buildCommand makes of them as plain data. The tests share a few
 * constants and one context, and locks are judged at a fixed moment, so the day of the run does
 * not matter.
 */
import { expect, test } from 'vitest';
import type { InventoryFilter } from '#shared/commands/types.ts';
import { setUpByAccount, venueOffer } from '../lib/marketplaces.ts';
import {
  type ActionKind,
  actionContext,
  allowedActions,
  reasonAgainst,
  unavailableVenues,
  venuesFor,
} from './actions.ts';
import { groupName } from './group-order.ts';
import { isDisplayOnly, lockOf } from './holding.ts';
import {
  EMPTY_SELECTION,
  mayStandFor,
  pressTile,
  selectionQuantity,
  withPage,
  withRow,
} from './selection.ts';
import { buildCommand } from './submit.ts';
import { holding } from './testing.ts';
import { groupOf, groupsFor, intersect } from './verdicts.ts';

/**
 * Every lock in these tests is judged at this moment. A lock that ends at the date below has three
 * days left, so it still holds.
 */
const noon = Date.parse('2026-03-02T12:00:00.000Z');
const later = '2026-03-05T12:00:00.000Z';

/**
 * The most permissive setting: a second account to transfer to and CSFloat connected. Just the
 * local id 'eligible' has a CSFloat verdict, so other rows in the inventory count as unchecked.
 * Tests take away one permission at a time by spreading this object and overriding a field.
 */
const everything = actionContext([{ accountId: 'anna' }], ['anna', 'ben'], {
  csfloatConnected: true,
  csfloatRestricted: null,
  csfloatEligibility: new Map([['eligible', 'eligible']]),
});

/**
 * Gives undefined when the kind is allowed, otherwise the words that say why not.
 */
const reason = (row: ReturnType<typeof holding>, kind: ActionKind, context = everything) =>
  reasonAgainst(allowedActions(row, context, noon), kind);

// Each case changes a default holding and lists just the kinds worth asking about, where undefined
// means allowed. Some cases fix which reason wins: with both dates set, 'trade-protected' is given
// instead of 'market-locked', and it also forbids STORE, which a market lock alone does not.
test.each<[string, Parameters<typeof holding>[0], Partial<Record<ActionKind, string | undefined>>]>(
  [
    [
      'in the inventory',
      {},
      {
        STORE: undefined,
        RETRIEVE: 'in inventory',
        LIST: undefined,
        REPRICE: 'not listed on the market',
        CSFLOAT_LIST: 'not checked against CSFloat yet',
      },
    ],
    [
      'in storage',
      { location: 'CASKET' },
      {
        STORE: 'in storage',
        RETRIEVE: undefined,
        LIST: undefined,
        TRANSFER: undefined,
        CSFLOAT_LIST: undefined,
      },
    ],
    [
      'stacked in storage',
      { location: 'CASKET', unitKind: 'fungible' },
      { CSFLOAT_LIST: 'in storage; retrieve it first' },
    ],
    [
      'listed on Steam',
      { steamListed: 1 },
      {
        STORE: 'listed on the market',
        RETRIEVE: 'listed on the market',
        REPRICE: undefined,
        DELIST_TO_STORE: undefined,
      },
    ],
    [
      'listed on CSFloat',
      { csfloatListed: 1 },
      {
        REPRICE: undefined,
        DELIST_TO_STORE: 'listed on CSFloat, not on Steam',
        LIST: 'already listed on CSFloat',
      },
    ],
    [
      'market-locked',
      { tradableAfter: later },
      { STORE: undefined, LIST: 'market-locked', TRANSFER: 'market-locked' },
    ],
    [
      'trade-protected',
      { tradeProtectedUntil: later, tradableAfter: later },
      { STORE: 'trade-protected', LIST: 'trade-protected' },
    ],
    [
      'a display item in storage',
      { location: 'CASKET', cannotTrade: 1 },
      { RETRIEVE: undefined, LIST: 'display only', TRANSFER: 'display only' },
    ],
    [
      'a storage unit',
      { defIndex: 1201, location: 'CASKET' },
      { RETRIEVE: 'a storage unit', STORE: 'a storage unit' },
    ],
    [
      'unsupported by CSFloat',
      { csfloatSupport: 'unsupported' },
      { CSFLOAT_LIST: 'not supported by CSFloat' },
    ],
    [
      'unsupported but taken by CSFloat',
      { csfloatSupport: 'unsupported', localId: 'eligible' },
      { CSFLOAT_LIST: undefined },
    ],
  ],
)('an item %s', (_what, changes, expected) => {
  const row = holding(changes);
  // The kinds are read from the expected object, so an entry of undefined is asked for as well: {
  // STORE: undefined } fails as soon as any reason against storing appears.
  const reasons = Object.keys(expected).map((kind) => [kind, reason(row, kind as ActionKind)]);
  expect(Object.fromEntries(reasons)).toEqual(expected);
});

test('an item is judged by what the accounts allow, too', () => {
  // The second argument now holds one account, which leaves TRANSFER without a destination. The
  // CSFloat override must come after the spread, or the true from the shared context would win.
  const alone = actionContext([{ accountId: 'anna' }], ['anna'], {
    ...everything,
    csfloatConnected: false,
  });
  expect(reason(holding(), 'TRANSFER', alone)).toBe('in a window holding one account');
  expect(reason(holding(), 'CSFLOAT_LIST', alone)).toBe('on an account without CSFloat connected');
});

test('only what is allowed of a stored item begins with its retrieval', () => {
  // A stack in storage may be listed on Steam or sent, each after a retrieval that takes one slot.
  // CSFloat refuses it while it is stored, so no CSFLOAT_LIST chain may appear, and RETRIEVE needs
  // no chain because it is itself that first step.
  const stack = holding({ location: 'CASKET', unitKind: 'fungible' });
  const retrieval = { slotsNeeded: 1, sourceCasketId: 'casket' };
  expect(allowedActions(stack, everything, noon).chains).toEqual({
    LIST: { ...retrieval, hops: ['RETRIEVE_FROM_CASKET', 'CREATE_SELL_LISTING'] },
    TRANSFER: { ...retrieval, hops: ['RETRIEVE_FROM_CASKET', 'trade.send'] },
  });
  expect(allowedActions(holding(), everything, noon).chains).toEqual({});
});

// The second case differs from the third on purpose: without a connection CSFloat drops out
// silently, while an unsupported item gets a reason that can be shown.
test.each<[Parameters<typeof holding>[0], boolean, string[], object]>([
  [{ localId: 'eligible' }, true, ['steam', 'csfloat'], {}],
  [{ localId: 'eligible' }, false, ['steam'], {}],
  [{ csfloatSupport: 'unsupported' }, true, ['steam'], { csfloat: 'does not support this item' }],
  [{ tradableAfter: later }, true, [], { steam: 'market-locked', csfloat: 'market-locked' }],
])('%j, CSFloat connected %s, can be staged for %j', (changes, csfloatConnected, venues, why) => {
  const verdict = allowedActions(holding(changes), { ...everything, csfloatConnected }, noon);
  expect(venuesFor(verdict)).toEqual(venues);
  // Strict equality also rejects a venue that is present with the value undefined, which toEqual
  // would let pass.
  expect(unavailableVenues(verdict)).toStrictEqual(why);
});

test('a copy that was seen on the market proves more than the catalogue', () => {
  // The catalogue alone makes this item display only, although cannotTrade is 0. One copy seen as
  // marketable outweighs that.
  const unsold = { cannotTrade: 0, catalogueMarketable: false } as const;
  expect(isDisplayOnly(unsold)).toBe(true);
  expect(isDisplayOnly({ ...unsold, anyMarketable: 1 })).toBe(false);
  // 'soon' cannot be read as a date, so it must not count as trade protection. The readable second
  // date still locks the item, hence 'market'.
  expect(lockOf({ tradeProtectedUntil: 'soon', tradableAfter: later }, noon)?.kind).toBe('market');
});

// One item lies in the inventory and two in storage. groupsFor offers STORE because the first can
// be stored, and still reports the other two as blockers; RETRIEVE is not offered, although two of
// the three could be retrieved. intersect drops STORE as well, since it keeps what suits all
// three.
test('what can be stored is offered, and who stands in the way is named', () => {
  const judged = [
    holding({ name: 'one' }),
    holding({ name: 'two', location: 'CASKET' }),
    holding({ name: 'three', location: 'CASKET' }),
  ].map((row) => ({ row, verdict: allowedActions(row, everything, noon) }));
  const stored = { count: 2, first: 'two', reason: 'in storage' };
  expect(groupsFor(judged)).toMatchObject({
    allowed: ['LIST', 'STORE', 'TRANSFER'],
    blockers: { STORE: stored, RETRIEVE: { count: 1, first: 'one' } },
  });
  // Slots add up over the items while hops do not: two stored items need 2 slots, but the chain
  // stays at 2 hops, retrieve and then list.
  expect(intersect(judged)).toMatchObject({
    allowed: ['LIST', 'TRANSFER'],
    blockers: { STORE: stored },
    chains: { LIST: { hops: 2, slotsNeeded: 2 } },
  });
  // An empty selection has nothing that objects, so a plain check that every item agrees would
  // allow everything. Here it must allow nothing.
  expect(intersect([]).allowed).toEqual([]);
  expect([groupOf('CSFLOAT_LIST'), groupOf('REPRICE')]).toEqual(['LIST', 'REPRICE']);
});

test('presses pick one, toggle one, or take all between', () => {
  const rows = ['a', 'b', 'c', 'd'].map((rowKey) => holding({ rowKey, quantity: 20 }));
  // Presses the tile at an index, starting from an earlier step or from the empty start. The
  // default is read at call time, so start may be declared further down. Keys such as 'anna:b'
  // shrink to their last letter and are joined in the order of the selection, so the strings below
  // check order as well as content.
  const press = (at: number, how: Partial<{ toggle: boolean; range: boolean }>, from = start) => {
    const step = pressTile(from.selection, rows, rows[at]!, from.anchor, {
      toggle: false,
      range: false,
      ...how,
    });
    return { ...step, keys: [...step.selection.rows.keys()].map((key) => key.slice(-1)).join('') };
  };
  const start = { selection: EMPTY_SELECTION, anchor: null as string | null };
  // With no anchor yet, a range press acts as a plain one and sets the anchor to b.
  const first = press(1, { range: true });
  expect(first).toMatchObject({ keys: 'b', anchor: 'anna:b' });
  const span = press(3, { range: true }, first);
  expect(span).toMatchObject({ keys: 'bcd', anchor: 'anna:b' });
  // A press takes one unit of each row: three rows of 20 give 3, not 60.
  expect(selectionQuantity(span.selection)).toBe(3);
  // The range is measured again from the anchor b, now backwards to a, so c and d fall out. With
  // toggle held as well, the earlier picks stay and a is added behind them.
  expect(press(0, { range: true }, span).keys).toBe('ab');
  expect(press(0, { range: true, toggle: true }, span).keys).toBe('bcda');
  // Toggling c off still moves the anchor there, although c is no longer selected.
  expect(press(2, { toggle: true }, span)).toMatchObject({ keys: 'bd', anchor: 'anna:c' });
  expect(press(2, {}, span).keys).toBe('c');
});

test('a frozen selection is replaced by the first gesture, and nonsense changes nothing', () => {
  const row = holding({ quantity: 3 });
  // A frozen selection has no rows of its own; its quantity of 9 comes from the counts in the
  // manifest.
  const frozen = {
    rows: new Map(),
    manifest: {
      token: 't',
      revision: 1,
      counts: { handles: 2, quantity: 9 },
      isMixed: false,
      accountIds: ['anna'],
      filter: {},
    },
  };
  expect(selectionQuantity(frozen)).toBe(9);
  expect(withRow(frozen, row, 1)).not.toHaveProperty('manifest');
  // Amounts must be whole and no larger than the row: 1.5 is not whole and 4 exceeds the 3 held.
  // Both leave the selection as it was, manifest included.
  expect([withRow(frozen, row, 1.5), withRow(frozen, row, 4)]).toEqual([frozen, frozen]);
  // A page takes whole rows, so all 3 units count, unlike a press, which takes one.
  expect(selectionQuantity(withPage([row]))).toBe(3);
});

// An item may stand for a frozen set when the list it is seen in lies within the filter the set
// was frozen with. A set from storage is therefore not represented by an item in an unrestricted
// list, while a narrower list of the same set is fine.
test.each<[string, InventoryFilter, InventoryFilter, boolean]>([
  ['the list it was frozen from', {}, { chips: [] }, true],
  ['a part of that list', {}, { chips: [], location: 'MAIN' }, true],
  ['another list', { location: 'CASKET' }, { chips: [] }, false],
  ['a group that was frozen', { matchKeys: ['kind'] }, { chips: [] }, true],
  ['another group', { matchKeys: ['other'] }, { chips: [] }, false],
])('an item stands for a frozen set or not, seen in %s', (_where, found, list, may) => {
  const counts = { handles: 2000, quantity: 2000 };
  const filter = { chips: [], ...found };
  const set = { token: 't', revision: 1, counts, isMixed: false, accountIds: ['anna'], filter };
  const stands = (changes: Parameters<typeof holding>[0]) =>
    mayStandFor(set, holding({ matchKey: 'kind', ...changes }), list);
  // Another account's item and one that cannot be traded are refused in every case, whatever the
  // list shows.
  expect([stands({}), stands({ accountId: 'ben' }), stands({ cannotTrade: 1 })]).toEqual([
    may,
    false,
    false,
  ]);
});

test.each([
  [1, 'Storage Unit'],
  [2, 'Storage Units'],
])('a group of %i storage units is called "%s"', (quantity, name) => {
  expect(groupName({ defIndex: 1201, quantity, name: 'Storage Unit' })).toBe(name);
});

test('a venue is offered once the standing of every account is known', () => {
  // The standing of a is known and that of b is not. One unknown account is enough to withhold the
  // offer for both, so ['a', 'b'] has nothing to add.
  const csfloat = new Map([['a', { status: 'NOT_CONNECTED' as const }]]);
  const offer = (accountIds: string[], counts = {}) =>
    venueOffer({ accountIds, counts, setUp: setUpByAccount(accountIds, csfloat) });
  const ids = (markets: { id: string }[]) => markets.map(({ id }) => id);
  expect(offer(['a']).addable).toMatchObject([{ market: { id: 'csfloat' }, accountId: 'a' }]);
  expect(offer(['a', 'b']).addable).toEqual([]);
  // A venue that already has a count is shown even though the account is not connected to it;
  // Steam is shown without any count.
  expect(ids(offer(['a'], { CSFLOAT: 1 }).shown)).toEqual(['steam', 'csfloat']);
  expect(offer([])).toMatchObject({ addable: [] });
});

test('a command names each item with where it lies, where it goes and its price', () => {
  const stored = holding({ rowKey: 'a', localId: 'one', location: 'CASKET', casketId: 'from' });
  const other = holding({ rowKey: 'b', localId: 'two', accountId: 'ben', quantity: 5 });
  // Prices are keyed by account and row key. 'ben:b' has its own price of 250, while the other
  // item falls back to the common 100.
  const command = buildCommand('REPRICE', withPage([stored, other]), {
    destinations: { anna: 'to', ben: '' },
    priceCents: 100,
    prices: new Map([['ben:b', 250]]),
  });
  // One that is not free would keep all others back.
  const asked = { type: 'command.submit', kind: 'REPRICE', force: true, oneByOne: true };
  expect(command).toMatchObject(asked);
  // Strict equality proves that absent fields are left out, not set to undefined: the second item
  // is not stored and its destination is empty, so neither casket id may appear. Its quantity of 5
  // is the whole row, as withPage takes it.
  expect(command.members).toStrictEqual([
    {
      accountId: 'anna',
      localId: 'one',
      quantity: 1,
      sourceCasketId: 'from',
      destinationCasketId: 'to',
      priceReceiveCents: 100,
    },
    { accountId: 'ben', localId: 'two', quantity: 5, priceReceiveCents: 250 },
  ]);
});

test('a frozen selection travels by its token, with a price only where the kind has one', () => {
  const frozen = {
    rows: new Map(),
    manifest: {
      token: 'token',
      revision: 3,
      counts: { handles: 2, quantity: 9 },
      isMixed: false,
      accountIds: ['anna'],
      filter: {},
    },
  };
  const terms = { destinations: { anna: 'to', ben: '' }, priceCents: 100 };
  const held = { manifestToken: 'token', manifestRevision: 3, destinations: { anna: 'to' } };
  expect(buildCommand('LIST', frozen, terms)).toMatchObject({ ...held, priceReceiveCents: 100 });
  const retrieve = buildCommand('RETRIEVE', frozen, terms);
  expect(retrieve).toMatchObject(held);
  // The same terms, price included, were handed over for RETRIEVE, so the price has to be dropped
  // by kind. Looking at the keys also catches one that is present but undefined.
  expect(Object.keys(retrieve)).not.toContain('priceReceiveCents');
  expect(Object.keys(retrieve)).not.toContain('members');
});
