import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, rowsOf } from '../testing.ts';
import { insertCommand, insertCommandMember } from '../work/commands.ts';
import { insertStep } from '../work/steps.ts';
import { ItemAuthority, strategyAuthorityProblem, takeBackForPerson } from './authority.ts';

let record: ReturnType<typeof openTestRecord>;
let items: ItemAuthority;

beforeEach(() => {
  record = openTestRecord();
  items = new ItemAuthority(record);
  putAccount(record);
});

const day = (n: number) => `2026-01-${String(n).padStart(2, '0')}T00:00:00.000Z`;

function putCommand(
  id: string,
  createdAt: string,
  values: { kind?: string; state?: 'COMPLETE' | 'REJECTED'; authority?: 'HUMAN' | 'STRATEGY' } = {},
): void {
  insertCommand(record, {
    id,
    correlation_id: id,
    kind: 'STORE',
    state: 'COMPLETE',
    reject_reason: null,
    created_at: createdAt,
    ...values,
  });
}

function putMember(commandId: string, localId: string): void {
  insertCommandMember(record, {
    command_id: commandId,
    account_id: 'anna',
    local_id: localId,
    stack_key: null,
    quantity: 1,
    destination: null,
    price_receive_cents: null,
    state: 'QUEUED',
  });
}

test("a person's old command outranks a strategy's new ones, and a goal outranks both", () => {
  putCommand('old', day(1));
  putCommand('new', day(20), { authority: 'STRATEGY' });
  putCommand('refused', day(25), { state: 'REJECTED' });
  putCommand('delivery', day(26), { kind: 'CSFLOAT_DELIVER' });
  for (const command of ['old', 'new', 'refused']) putMember(command, 'i1');
  putMember('new', 'i2');
  for (const localId of ['i1', 'i2']) {
    insertStep(record, {
      commandId: 'delivery',
      accountId: 'anna',
      localId,
      ordinal: 0,
      kind: 'CSFLOAT_SEND',
      now: day(26),
    });
  }
  expect(items.say('anna', ['i2', 'i1', 'i2', 'i3'])).toEqual([
    { localId: 'i2', authority: 'STRATEGY', since: day(20), commandId: 'new' },
    { localId: 'i1', authority: 'HUMAN', since: day(1), commandId: 'old' },
    { localId: 'i3', authority: null, since: null, commandId: null },
  ]);
  items.set('anna', ['i1'], 'STRATEGY', day(28));
  expect(items.say('anna', ['i1'])).toEqual([
    { localId: 'i1', authority: 'STRATEGY', since: day(28), commandId: null },
  ]);
  expect(items.say('anna', [])).toEqual([]);
});

test('a person takes back only what a strategy holds', () => {
  const goals = () =>
    rowsOf(record, `SELECT target_id, intent, command_id FROM desired_state ORDER BY rowid`);
  putCommand('c1', day(3));
  items.set('anna', ['i1', 'i1'], 'STRATEGY', day(1));
  items.set('anna', ['i1'], 'STRATEGY', day(2));
  items.set('anna', ['i2'], 'HUMAN', day(1));
  expect(goals()).toHaveLength(2);
  items.takeBack('anna', ['i1', 'i2', 'i3'], 'c1', day(3));
  expect(goals().slice(2)).toEqual([{ target_id: 'i1', intent: 'HUMAN', command_id: 'c1' }]);
  expect(items.say('anna', ['i1'])[0]?.authority).toBe('HUMAN');
});

const named = (...localIds: string[]) =>
  localIds.map((localId) => ({ accountId: 'anna', localId }));
const handOver = '; a strategy may act on it once they hand it over';

test.each([
  [{ members: named('free', 'given') }, null],
  [{ members: named('free'), force: true }, 'Only a person may change a price inside the interval'],
  [{ members: [{ accountId: 'anna' }] }, 'A strategy names each item it acts on, never a group'],
  [{ members: named('free', 'kept', 'used') }, `A person kept item kept${handOver}`],
  [{ members: named('used') }, `A person acted on item used (command c1)${handOver}`],
])('a strategy that asks for %j hears %s, and a person nothing', (request, problem) => {
  putCommand('c1', day(1));
  putMember('c1', 'used');
  items.set('anna', ['kept'], 'HUMAN', day(1));
  items.set('anna', ['given'], 'STRATEGY', day(1));
  expect(strategyAuthorityProblem(record, { ...request, authority: 'STRATEGY' })).toBe(problem);
  expect(strategyAuthorityProblem(record, request)).toBeNull();
});

test("only a person's command takes its items back", () => {
  putCommand('c1', day(3));
  items.set('anna', ['i1'], 'STRATEGY', day(1));
  takeBackForPerson(record, 'STRATEGY', 'c1', named('i1'), day(2));
  expect(items.say('anna', ['i1'])[0]?.authority).toBe('STRATEGY');
  takeBackForPerson(record, undefined, 'c1', [...named('i1'), { accountId: 'anna' }], day(3));
  expect(items.say('anna', ['i1'])[0]).toMatchObject({ authority: 'HUMAN', commandId: 'c1' });
});
