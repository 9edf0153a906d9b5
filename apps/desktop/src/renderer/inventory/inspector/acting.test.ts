import { afterEach, expect, test, vi } from 'vitest';
import type { StoreClaim, StorePrecheck } from '#shared/answers/commands.ts';
import { cardOf } from '../../accounts/account-card.ts';
import { accountEntry, steamConnection } from '../../testing/fixtures.ts';
import { storageUnit } from '../../testing/holdings.ts';
import { StandIn } from '../../testing/stand-in.ts';
import { EMPTY_SELECTION } from '../selection.ts';
import { holding } from '../testing.ts';
import { destinationsOf, pickOf, sharedWallet, unitChoices } from './pick.ts';
import { claimLines, excludeFrom, storeWay } from './store-plan.ts';
import { type AskMemo, checkTransfer, readyPlan, submitTransfer } from './transfer-check.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const counts = { handles: 5000, quantity: 5000 };
const manifest = {
  token: 'token',
  revision: 1,
  counts,
  isMixed: false,
  accountIds: ['bert'],
  filter: {},
};
const member = (localId: string | number, accountId = 'anna') => ({
  accountId,
  localId: String(localId),
});
const claimed = (localId: number, claim: StoreClaim) => ({ ...member(localId), reason: '', claim });
const five = [1, 2, 3, 4, 5].map((id) => member(id));

function precheck(changes: Partial<StorePrecheck>): StorePrecheck {
  return { asked: 5, leaveOut: [], decide: [], asOf: [], room: [], gcDown: [], ...changes };
}

test('the item in focus is one unit, and of a frozen set only its face', () => {
  const row = holding({ quantity: 20 });
  expect(pickOf(EMPTY_SELECTION, row)).toMatchObject({ count: 1, accountIds: ['anna'] });
  const frozen = pickOf({ ...EMPTY_SELECTION, manifest }, row);
  expect(frozen).toMatchObject({ count: 5000, rows: [row], accountIds: ['bert'] });
  expect(frozen.selection.rows.size).toBe(0);
});

test.each([
  [{}, { bert: 'unit-1' }],
  [{ anna: '' }, { bert: 'unit-1' }],
  [{ anna: 'sold since', bert: 'sold since' }, { bert: 'unit-1' }],
  [{ anna: 'unit-2' }, { anna: 'unit-2', bert: 'unit-1' }],
])('having named %j, the items go to %j', (named, destinations) => {
  const { unit } = storageUnit('anna', 'A');
  const units = [unit, { ...unit, casketId: 'unit-2' }, storageUnit('bert', 'B').unit];
  const choices = unitChoices(['anna', 'bert', 'without units'], units, named);
  expect(choices).toHaveLength(2);
  expect(destinationsOf(choices)).toEqual(destinations);
});

test.each([
  [[3, 3], { kind: 'shared', currency: 3 }],
  [[1, 3], { why: expect.stringContaining('different currencies') }],
  [[1, null], { why: expect.stringContaining('of bert is not known') }],
  [[1, 'none'], { why: expect.stringContaining('bert: Steam says that this account has no') }],
])('wallets in %j take one price: %j', (currencies, wallet) => {
  const accounts = ['anna', 'bert'].map((id, at) => {
    const currency = currencies[at];
    return {
      ...cardOf(accountEntry(id)),
      currency: typeof currency === 'number' ? currency : null,
      lacksWallet: currency === 'none',
    };
  });
  expect(sharedWallet(['anna', 'bert'], accounts)).toMatchObject(wallet);
});

test.each([
  ['rows', five],
  ['a frozen set', null],
])(
  'of %s an item under two claims counts once, and only those claims are consented to',
  (_, members) => {
    const answer = precheck({
      leaveOut: [{ ...member(1), reason: 'trade-protected' }],
      decide: [claimed(2, 'csfloat-owed'), claimed(2, 'csfloat-listed')],
      room: [{ accountId: 'anna', casketId: '9', label: null, room: 3 }],
    });
    expect(storeWay(answer, members, 'leave')).toEqual({
      count: 3,
      dropped: [member(1), member(2)],
      consent: [],
      roomProblems: [],
    });
    expect(storeWay(answer, members, 'anyway')).toEqual({
      count: 4,
      dropped: [member(1)],
      consent: ['csfloat-owed', 'csfloat-listed'],
      roomProblems: ['Unit 9 has room for 3 more items; 4 are selected.'],
    });
  },
);

test('a unit is measured against the items of its own account', () => {
  const answer = precheck({ room: [{ accountId: 'bert', casketId: '9', label: 'B', room: 1 }] });
  expect(storeWay(answer, [...five, member(1, 'bert')], 'leave').roomProblems).toEqual([]);
});

test('a claim is dated by the read that tells of it', () => {
  const finishedAt = new Date().toISOString();
  const answer = precheck({
    decide: [
      claimed(1, 'trade-pledged'),
      claimed(2, 'trade-pledged'),
      claimed(2, 'csfloat-listed'),
    ],
    asOf: [{ accountId: 'anna', surface: 'steam-trade-offers', finishedAt }],
  });
  expect(claimLines(answer)).toEqual([
    { text: '1 is listed on CSFloat', title: expect.stringMatching(/ Never read\.$/) },
    { text: '2 are in pending trade offers', title: expect.stringMatching(/ As of just now\.$/) },
  ]);
});

test('more than a thousand leave a frozen set in parts, each under the newest revision', async () => {
  const shell = new StandIn({
    'selection.exclude': ({ token, revision }) => ({
      token,
      revision: revision + 1,
      state: 'COMPLETE',
      counts,
    }),
  });
  vi.stubGlobal('window', { trading: shell });
  const onRevised = vi.fn();
  const dropped = Array.from({ length: 1001 }, (_, id) => member(id));
  await excludeFrom(manifest, dropped, onRevised);
  expect(
    shell.sent('selection.exclude').map(({ revision, members }) => [revision, members.length]),
  ).toEqual([
    [1, 1000],
    [2, 1],
  ]);
  expect(onRevised.mock.lastCall).toMatchObject([{ revision: 3, accountIds: ['bert'] }]);
});

const request = { destinationAccountId: 'cleo', members: five };
const transfer = { sources: ['anna', 'bert'], request };

function transferring(signedOut?: string) {
  const shell = new StandIn({
    'session.status': ({ accountIds }) =>
      accountIds.map((id) =>
        steamConnection(id, id === signedOut ? { steam: { kind: 'signed-out' } } : {}),
      ),
    'transfer.refresh': () => undefined,
    'transfer.plan': () => ({
      ...request,
      groups: [],
      blocked: [],
      leftOut: [],
      quantity: 5,
      retrievals: 0,
    }),
    'transfer.submit': ({ commandId: id }) => ({
      id,
      kind: 'TRANSFER',
      state: 'RUNNING',
      reject_reason: null,
      created_at: '',
    }),
  });
  vi.stubGlobal('window', { trading: shell });
  const memo: AskMemo = { current: null };
  return { shell, memo };
}

test('Steam is asked about the same accounts once a minute', async () => {
  vi.useFakeTimers();
  const { shell, memo } = transferring();
  await checkTransfer(transfer, memo);
  vi.advanceTimersByTime(59_999);
  await checkTransfer({ request, sources: ['bert', 'anna'] }, memo);
  await submitTransfer(transfer, memo);
  expect(shell.sent('transfer.refresh')).toHaveLength(1);
  vi.advanceTimersByTime(1);
  await submitTransfer(transfer, memo);
  await checkTransfer({ request, sources: ['anna'] }, memo);
  expect(shell.sent('transfer.refresh')).toHaveLength(3);
});

test('an account that is signed out is named, and the plan is read without asking Steam', async () => {
  const { shell, memo } = transferring('bert');
  const check = await checkTransfer(transfer, memo);
  expect(check).toMatchObject({ signedOut: ['bert'], preview: { quantity: 5 } });
  expect(shell.sent('transfer.refresh')).toEqual([]);
  expect(memo.current).toBeNull();
});

test('nothing is ready, and nothing sent, while Steam cannot be asked', async () => {
  const { shell, memo } = transferring();
  shell.fail('transfer.refresh', 'Steam did not answer.');
  const check = await checkTransfer(transfer, memo);
  expect(check.problem).toBe('Steam did not answer.');
  expect(readyPlan(check)).toBeNull();
  await expect(submitTransfer(transfer, memo)).rejects.toThrow('Steam did not answer.');
  expect(shell.sent('transfer.submit')).toEqual([]);
});
