import { expect, test } from 'vitest';
import { parseCommand } from './parse.ts';
import { commandClasses, desktopCommandSchema, runtimeCommandTypes } from './vocabulary.ts';

const id = '0f8fad5b-d9cb-069f-0165-70867728950e';
const accountIds = ['ada'];
const accountId = 'ada';

const names = (count: number) => Array.from({ length: count }, (_, index) => `account${index}`);
const repeated = <Value>(count: number, value: Value) => Array<Value>(count).fill(value);

test('every command has one record, one class and one who answers it', () => {
  const types = desktopCommandSchema.options.map((option) => option.shape.type.value);
  expect(new Set(types).size).toBe(types.length);
  expect(types).toHaveLength(157);
  expect(runtimeCommandTypes.size).toBe(115);

  const classes = [...commandClasses.values()];
  const count = (wanted: string) => classes.filter((each) => each === wanted).length;
  expect([count('always'), count('venue'), count('local')]).toEqual([5, 25, 127]);
});

const chip = { kind: 'item', text: '' };
const constraints = {
  minFloat: null,
  maxFloat: 1,
  paintSeeds: null,
  minKeychainPattern: null,
  maxKeychainPattern: null,
  appliedStickers: [{ sId: 1337 }],
  appliedKeychains: null,
};
const edit = { commandId: id, accountId, orderId: '1', maxPriceCents: 1, quantity: 250 };
const appearance = { theme: 'amber' };
const skins = { chips: [{ kind: 'weapon', text: 'AK-47' }], offset: 0, limit: 120 };
const submit = { commandId: id, kind: 'LIST' };
const member = { accountId, localId: id };
const transfer = { commandId: id, destinationAccountId: 'bob' };
const line = { entryKey: 'case', quantity: 1, unitPriceCents: 0 };

// Each row: a command, fields that pass, and a change to them that is refused at the named field.
test.each<[string, Record<string, unknown>, Record<string, unknown>, string]>([
  ['inventory.page', { accountIds, pageSize: 250 }, { pageSize: 2.5 }, 'pageSize'],
  [
    'inventory.page',
    { accountIds, keyOrder: repeated(25000, '7::4:') },
    { keyOrder: repeated(25001, '7::4:') },
    'keyOrder',
  ],
  [
    'inventory.groups',
    { accountIds, filter: { matchKeys: [], chips: [chip] } },
    { filter: { chips: [{ ...chip, extra: 1 }] } },
    'filter.chips.0',
  ],
  [
    'inventory.positions',
    { accountIds, filter: { wearBands: [{ matchKeys: ['7::4:'], minWear: 0, maxWear: 1 }] } },
    { filter: { wearBands: [{ matchKeys: [], minWear: 0, maxWear: 1 }] } },
    'filter.wearBands.0.matchKeys',
  ],
  [
    'storage.rename',
    { accountId, casketId: '1', name: 'Stickers' },
    { name: 'x'.repeat(21) },
    'name',
  ],
  [
    'storage.rename',
    { accountId, casketId: '1', name: '🔪'.repeat(10) },
    { name: '🔪'.repeat(11) },
    'name',
  ],
  [
    'store.precheck',
    { members: [member], destinations: {} },
    { destinations: undefined },
    'destinations',
  ],
  [
    'selection.capture',
    { accountIds, members: repeated(1000, { ...member, casketId: null }) },
    { members: repeated(1001, member) },
    'members',
  ],
  [
    'command.submit',
    { ...submit, members: [{ ...member, priceReceiveCents: 1 }], manifestToken: id },
    { members: [{ ...member, priceReceiveCents: 0 }] },
    'members.0.priceReceiveCents',
  ],
  ['facts.since', { accountId, after: null }, { after: undefined }, 'after'],
  [
    'authority.set',
    { accountId, localIds: ['1'], authority: 'STRATEGY' },
    { authority: undefined },
    'authority',
  ],
  [
    'listing.create',
    { accountId, localId: id, priceReceiveCents: 1 },
    { localId: 'rifle' },
    'localId',
  ],
  [
    'listings.page',
    { accountIds, cursor: 'x'.repeat(4096), filter: { chips: [chip] } },
    { cursor: 'x'.repeat(4097) },
    'cursor',
  ],
  [
    'listings.summary',
    { accountIds },
    { filter: { chips: [{ ...chip, kind: 'name' }] } },
    'filter.chips.0.kind',
  ],
  ['buyOrders.refresh', { accountIds, venue: null }, { venue: undefined }, 'venue'],
  [
    'buyOrders.read',
    { accountIds, endedSince: '2026-01-02T03:04:05.678Z' },
    { endedSince: '2026-01-02T03:04:05+01:00' },
    'endedSince',
  ],
  [
    'history.times',
    { accountIds, filter: { since: '2026-01-02T03:04:05+01:00' } },
    { filter: { since: 'today' } },
    'filter.since',
  ],
  [
    'history.times',
    { accountIds, filter: { since: '2026-01-02T03:04Z' } },
    { filter: { since: '2026-01-02T03:04' } },
    'filter.since',
  ],
  ['orders.detail', { accountId, id: '1' }, { id: '' }, 'id'],
  [
    'store.buy',
    { commandId: id, accountId, lines: repeated(50, line) },
    { lines: repeated(51, line) },
    'lines',
  ],
  [
    'accounts.add',
    { accountId, accountName: 'Ada', steamId64: '76561197960287930' },
    { steamId64: '7656119796028793' },
    'steamId64',
  ],
  ['refresh.scope', { accountIds: [] }, { accountIds: [''] }, 'accountIds.0'],
  ['trades.entry', { accountId, entryKey: 'trade:a_B-9' }, { entryKey: 'offer:1.2' }, 'entryKey'],
  [
    'transfer.submit',
    { ...transfer, members: repeated(6200, { ...member, quantity: 1000 }) },
    { members: [] },
    'members',
  ],
  ['marketplace.status', { accountId, venue: 'csfloat' }, { venue: 'steam' }, 'venue'],
  [
    'csfloat.buyOrderEdit',
    { ...edit, constraints },
    { constraints: { ...constraints, paintSeeds: undefined } },
    'constraints.paintSeeds',
  ],
  [
    'csfloat.buyOrderCreate',
    { commandId: id, accountId, marketHashName: 'AK-47', maxPriceCents: 3, quantity: 249 },
    { quantity: 250 },
    'quantity',
  ],
  [
    'engine.showPage',
    { id: 'jobs', bounds: { x: -1, y: 0, width: 0, height: 1 } },
    { bounds: { x: 0, y: 0, width: -1, height: 1 } },
    'bounds.width',
  ],
  [
    'settings.write',
    { appearance },
    { appearance: { ...appearance, accent: 'red' } },
    'appearance',
  ],
  ['notifications.seen', { accountId, watermark: null }, { watermark: undefined }, 'watermark'],
  ['item.curve', { name: 'AK-47' }, { venue: 'elsewhere' }, 'venue'],
  ['catalogue.suggest', { text: '' }, { limit: 26 }, 'limit'],
  ['catalogue.skins', skins, { offset: undefined }, 'offset'],
])('%s is taken with its fields and refused at the one at fault', (type, fields, change, field) => {
  const record = { type, ...fields };
  expect(parseCommand(record)).toEqual(record);
  expect(() => parseCommand({ ...record, ...change })).toThrow(` ${field}: `);
});

test.each([
  [
    { type: 'command.submit', ...submit, members: [] },
    'command.submit needs members or a manifest token',
  ],
  [
    { type: 'store.precheck', destinations: {} },
    'store.precheck needs members or a manifest token',
  ],
  [{ type: 'transfer.plan', ...transfer }, 'Name a selection or its frozen manifest'],
  [
    { type: 'transfer.submit', ...transfer, members: [member], manifestToken: id },
    'Name a selection or its frozen manifest',
  ],
  [
    { type: 'engine.connect', url: 'ftp://host', label: '', token: '' },
    'An engine host URL starts with http:// or https://',
  ],
  [{ type: 'settings.time', time: { zone: 'Mars/Base' } }, 'Not a time zone this build knows'],
])('a request that makes no sense is refused in a sentence of its own', (record, sentence) => {
  expect(() => parseCommand(record)).toThrow(new Error(sentence));
});

test('a refusal names all fields at fault and no value', () => {
  const record = { type: 'auth.guard', sessionHandle: 'hunter2', code: 'hunter2hunter2', more: 1 };
  let refusal = '';
  try {
    parseCommand(record);
  } catch (error) {
    refusal = String(error);
  }
  expect(refusal).toMatch(/sessionHandle: .*code: .*more/);
  expect(refusal).not.toContain('hunter2');
  for (const stranger of [null, 'inventory.page', {}, { type: 'hunter2' }]) {
    expect(() => parseCommand(stranger)).toThrow(
      /^The desk cannot act on this request\. (?!.*hunter2)/,
    );
  }
});

test('a view of more than 32 accounts is refused in words that a trader can act on', () => {
  const view = (count: number) => () =>
    parseCommand({ type: 'inventory.page', accountIds: names(count) });
  expect(view(32)).not.toThrow();
  expect(view(33)).toThrow(/^A view holds 32 accounts at most\./);
});
