import { beforeEach, expect, test } from 'vitest';
import { openTestRecord, putAccount, rowsOf } from '../testing.ts';
import { insertCommand, insertCommandMember } from '../work/commands.ts';
import { insertStep } from '../work/steps.ts';
import { ItemAuthority } from './authority.ts';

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
