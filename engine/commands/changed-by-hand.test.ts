import { expect, test } from 'vitest';
import type { CommandInput } from '#engine/commands/admission/members.ts';
import { rowsOf } from '#engine/db/testing.ts';
import { CHANGED_UNSEEN } from '#engine/db/work/place-for.ts';
import { BOX, CRATE, openDesk } from '#sandbox/command-desk.ts';
import { rifle } from '#sandbox/csfloat/testing.ts';
import { Owner } from '#sandbox/steam/owner.ts';

const MINUTE = 60_000;
const CHANGED = '101';
const ALL = [CHANGED, '102', '103'];
const TERMS = {
  STORE: { destinationCasketId: BOX },
  TRANSFER: { destinationCasketId: CRATE },
  RETRIEVE: {},
  LIST: { priceReceiveCents: 500 },
} as const;

type Kind = keyof typeof TERMS;

/** The owner does something to one of three items, unseen by the desk or while it works on them. */
async function play(
  when: 'before the press' | 'at work',
  kind: Kind & CommandInput['kind'],
  from: string | null,
  act: (owner: Owner) => unknown,
) {
  const desk = await openDesk({ anna: ALL.map((id) => rifle(id, from)) });
  const { rig, submit, members, state } = desk;
  const owner = new Owner(rig.world.steam, 'anna');
  const chosen = members(ALL, TERMS[kind]);
  if (when === 'before the press') {
    owner.play(true);
    await rig.clock.forward(MINUTE);
    act(owner);
    await rig.clock.forward(1000);
    owner.play(false);
    await rig.clock.forward(5 * MINUTE);
  }
  const commandId = await submit(kind, chosen);
  if (when === 'at work') {
    await rig.clock.forward(60);
    act(owner);
  }
  await rig.clock.forward(6 * MINUTE);
  const { rows } = await rig.send({ type: 'work.open', accountIds: ['anna'] });
  return {
    state: state(commandId),
    reasons: rows.flatMap(({ reason }) => reason ?? []),
    within: (casketId: string | null) => desk.within(casketId).length,
    listed: rig.world.market.listings('anna').length,
  };
}

test.each<[string, Kind, string | null, (owner: Owner) => unknown]>([
  ['a sticker put on an item that is to be stored', 'STORE', null, (o) => o.sticker(CHANGED)],
  [
    'an item stored by hand that is to be stored there',
    'STORE',
    null,
    (o) => o.store(CHANGED, BOX),
  ],
  ['an item fetched by hand that is to be fetched', 'RETRIEVE', BOX, (o) => o.fetch(CHANGED)],
  ['an item fetched by hand on its way to another unit', 'TRANSFER', BOX, (o) => o.fetch(CHANGED)],
  ['a sticker put on an item that is to be listed', 'LIST', null, (o) => o.sticker(CHANGED)],
  ['an item fetched by hand that is to be listed', 'LIST', BOX, (o) => o.fetch(CHANGED)],
])('%s changes nothing about where the items end', async (_what, kind, from, act) => {
  for (const when of ['before the press', 'at work'] as const) {
    const end = await play(when, kind, from, act);
    expect([when, end.state, end.reasons]).toEqual([when, 'COMPLETE', []]);
    if (kind === 'LIST') expect(end.listed).toBe(3);
    else expect(end.within({ STORE: BOX, TRANSFER: CRATE, RETRIEVE: null }[kind])).toBe(3);
  }
});

test.each(['before the press', 'at work'] as const)(
  'an item that its owner used up %s is named, and the others go on',
  async (when) => {
    const end = await play(when, 'STORE', null, (owner) => owner.craft([CHANGED]));
    expect([end.state, end.within(BOX)]).toEqual(['PARTIAL', 2]);
    expect(end.reasons).toEqual([expect.stringMatching(/^Item .*is no longer on the account$/)]);
  },
);

test('an item that its owner puts away before its turn to be listed is not taken for gone', async () => {
  const many = Array.from({ length: 12 }, (_, at) => String(201 + at));
  const desk = await openDesk({ anna: many.map((id) => rifle(id)) });
  const { rig, submit, members, hops, state } = desk;
  const owner = new Owner(rig.world.steam, 'anna');
  const commandId = await submit('LIST', members(many, TERMS.LIST));
  await rig.clock.forward(60);
  await rig.during(Promise.all(many.map((id) => owner.store(id, BOX))));
  await rig.until(() => state(commandId) === 'PARTIAL');
  // The first of them were out at once, and Steam refuses those in its own words.
  const refused = hops(commandId).filter((hop) => hop.startsWith('LIST FAILED: Item '));
  expect(new Set(refused)).toEqual(new Set(['LIST FAILED: Item lies in a storage unit']));
});

test('an item that its owner puts away before its listing is taken up is fetched for it', async () => {
  const { rig, submit, members, hops } = await openDesk({ anna: [rifle('201'), rifle('202')] });
  void rig.engine.context.locks.run('anna', () => rig.clock.sleep(500));
  const commandId = await submit('LIST', members(['201', '202'], TERMS.LIST));
  await rig.during(new Owner(rig.world.steam, 'anna').store('201', BOX));
  await rig.until(() => hops(commandId).filter((hop) => hop === 'LIST DONE').length === 2);
});

test('an item that went missing holds up no other listing while its owner plays', async () => {
  const many = ['201', '202', '203', '204'];
  const desk = await openDesk({ anna: many.map((id) => rifle(id)) });
  const { rig, submit, members, hops, localId } = desk;
  const owner = new Owner(rig.world.steam, 'anna');
  const [first = ''] = many.toSorted((one, other) => (localId(one) < localId(other) ? -1 : 1));
  rig.world.web.misfortune = ({ name }) => (name === 'market-listings' ? 'down' : undefined);
  await rig.clock.forward(6 * MINUTE);
  const commandId = await submit('LIST', members(many, TERMS.LIST));
  await rig.clock.forward(1000);
  await rig.during(owner.store(first, BOX));
  owner.play(true);
  rig.world.web.calmDown();
  await rig.until(() => hops(commandId).filter((hop) => hop === 'LIST DONE').length === 3);
  owner.play(false);
  await rig.until(() => hops(commandId).includes('LIST FAILED: Item lies in a storage unit'));
});

test('what lies in another storage unit than the desk knew is fetched from there', async () => {
  const move = async (owner: Owner) => {
    await owner.fetch(CHANGED);
    await owner.store(CHANGED, CRATE);
  };
  const end = await play('before the press', 'LIST', BOX, move);
  expect([end.state, end.listed]).toEqual(['COMPLETE', 3]);
});

test('an item that its owner put away in exchange for another is found and listed', async () => {
  const { rig, submit, members, hops, within } = await openDesk({
    anna: [rifle('201'), rifle('202', BOX)],
  });
  const owner = new Owner(rig.world.steam, 'anna');
  await rig.during(owner.fetch('202'));
  await rig.clock.forward(MINUTE);
  await rig.during(owner.store('201', BOX));
  const commandId = await submit('LIST', members(['201'], TERMS.LIST));
  await rig.until(() => hops(commandId).includes('LIST DONE'));
  expect(within(BOX)).toEqual([]);
});

test.each<[string, (owner: Owner) => unknown, string]>([
  ['puts a sticker on', (owner) => owner.sticker(CHANGED), 'LIST DONE'],
  ['puts away', (owner) => owner.store(CHANGED, BOX), 'LIST FAILED: Item lies in a storage unit'],
  ['uses up', (owner) => owner.craft([CHANGED]), 'LIST FAILED: Item is no longer on the account'],
])(
  'what its owner %s while he plays is judged when he has played, and the others are listed',
  async (_what, act, end) => {
    const { rig, submit, members, hops } = await openDesk({ anna: ALL.map((id) => rifle(id)) });
    const owner = new Owner(rig.world.steam, 'anna');
    owner.play(true);
    await rig.clock.forward(20 * MINUTE);
    await rig.during(Promise.resolve(act(owner)));
    const commandId = await submit('LIST', members(ALL, TERMS.LIST));
    await rig.clock.forward(2 * 60 * MINUTE);
    expect(rig.world.market.listings('anna')).toHaveLength(2);
    const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
    expect(rows.flatMap(({ reason }) => reason ?? [])).toEqual([CHANGED_UNSEEN]);
    const looks = rowsOf(
      rig.database,
      "SELECT id FROM observation WHERE surface = 'steam-trade-inventory'",
    );
    expect(looks.length).toBeLessThan(20);
    owner.play(false);
    await rig.until(() => hops(commandId).every((hop) => /DONE|FAILED/.test(hop)), 2 * MINUTE);
    expect(hops(commandId)).toEqual(['LIST DONE', 'LIST DONE', end]);
  },
);

test('a listing that only waits for Steam to show the inventory says so while its owner plays', async () => {
  const { rig, submit, members, state } = await openDesk({ anna: [rifle(CHANGED)] });
  const { steam, web } = rig.world;
  new Owner(steam, 'anna').play(true);
  await rig.clock.forward(10 * MINUTE);
  web.misfortune = ({ name }) => (name === 'trade-inventory' ? 'down' : undefined);
  const commandId = await submit('LIST', members([CHANGED], TERMS.LIST));
  await rig.clock.forward(20 * MINUTE);
  const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
  expect(rows.map(({ reason }) => reason)).toEqual(['Waiting for Steam to show the inventory']);
  web.calmDown();
  await rig.until(() => state(commandId) === 'COMPLETE', 30 * MINUTE);
});

test.each([
  ['stored', 'STORE', null],
  ['fetched', 'RETRIEVE', BOX],
] as const)('what its owner puts back overnight is not %s again', async (_how, kind, from) => {
  const { rig, submit, members, within, hops } = await openDesk({
    anna: ALL.map((id) => rifle(id, from)),
  });
  const { steam } = rig.world;
  steam.behaviour.arrange(kind === 'STORE' ? 'store-item' : 'retrieve-item', 'silent');
  const commandId = await submit(kind, members(ALL, TERMS[kind]));
  await rig.until(() => within(from).length === 0);
  // The lid is closed before the desk has looked.
  steam.online = false;
  steam.dropLine();
  rig.clock.shift(8 * 60 * MINUTE);
  const owner = new Owner(steam, 'anna');
  const unseen = hops(commandId).filter((hop) => !hop.endsWith('DONE')).length;
  expect(unseen).toBeGreaterThan(0);
  for (const id of ALL) void (from === null ? owner.fetch(id) : owner.store(id, from));
  steam.online = true;
  await rig.clock.forward(20 * MINUTE);
  expect(within(from)).toEqual(ALL);
  expect(hops(commandId).filter((hop) => hop.includes('moved back by hand'))).toHaveLength(unseen);
});

test('what its owner fetches just before the desk would is fetched, not failed', async () => {
  const { rig, submit, members, hops } = await openDesk({ anna: ALL.map((id) => rifle(id, BOX)) });
  const { bucket } = rig.engine.context.governors.forMutation('anna', 'RETRIEVE_FROM_CASKET');
  while (bucket.has()) bucket.debit();
  const commandId = await submit('RETRIEVE', members(ALL));
  await rig.clock.forward(10);
  const owner = new Owner(rig.world.steam, 'anna');
  for (const id of ALL) void owner.fetch(id);
  await rig.clock.forward(MINUTE);
  expect(hops(commandId)).toEqual(ALL.map(() => 'RETRIEVE DONE'));
});
