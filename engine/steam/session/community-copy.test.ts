import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { BOX, CRATE, ids, inUnit, loose, openDesk } from '#sandbox/command-desk.ts';
import { communityItems } from '#sandbox/steam/community.ts';

test('the Community shows what came out of storage, once the last move has ended', async () => {
  const stored = ids(12);
  const { rig, members, submit, within } = await openDesk({ anna: inUnit(BOX, stored) });
  const { steam } = rig.world;
  const entries = () => steam.account('anna').communityCopy;
  const shown = () =>
    communityItems(steam.account('anna')).filter(({ defIndex }) => defIndex === 7);
  const heard = rig.world.web.watch('trade-inventory');

  await submit('RETRIEVE', members(stored));
  const first = entries();
  await rig.until(() => within(null).length === 12);
  // It has been one visit to the game until now.
  expect(entries()).toBe(first);
  await rig.until(() => shown().length === 12, 30_000);
  await rig.until(() => heard.length > 0, 30_000);
  const { gc } = rig.engine.context.ports;
  expect(gc.connectionStatus('anna').state).toBe('CONNECTED');
  expect((await rig.ask({ type: 'session.status', accountIds: ['anna'] }))[0]?.phase).toBe(
    'CONNECTED',
  );

  // What only goes from one unit to another is no reason to leave the game.
  await submit('STORE', members(stored, { destinationCasketId: CRATE }));
  await rig.until(() => within(CRATE).length === 12);
  const later = entries();
  await rig.clock.forward(60_000);
  expect(entries()).toBe(later);
});

test('what a person asks of storage while the desk enters the game anew is done', async () => {
  const { rig, members, submit, hops } = await openDesk({ anna: inUnit(BOX, ['1', '2']) });
  const { gc } = rig.engine.context.ports;
  await submit('RETRIEVE', members(['1']));
  await rig.until(() => gc.connectionStatus('anna').state !== 'CONNECTED', 60_000);
  const precheck = { type: 'store.precheck', members: members(['1']), destinations: {} } as const;
  expect((await rig.send(precheck)).gcDown).toEqual([]);
  const commandId = await submit('RETRIEVE', members(['2']));
  await rig.until(() => hops(commandId)[0] === 'RETRIEVE DONE');
});

test.each(['RETRIEVE', 'STORE'] as const)(
  'a %s that the game tells late has not failed',
  async (kind) => {
    const holds = kind === 'STORE' ? loose(['1']) : inUnit(BOX, ['1']);
    const { rig, members, submit, hops } = await openDesk({ anna: holds });
    const operation = kind === 'STORE' ? 'store-item' : 'retrieve-item';
    rig.world.steam.behaviour.arrange(operation, 'late');
    const commandId = await submit(kind, members(['1'], { destinationCasketId: BOX }));
    await rig.until(() => hops(commandId)[0] === `${kind} DONE`, 5 * 60_000);
  },
);

test('what a person has just fetched can be sent to another account at once', async () => {
  const { rig, members, submit, hops } = await openDesk({ anna: inUnit(BOX, ['1', '2']), ben: [] });
  const commandId = await submit('RETRIEVE', members(['1', '2']));
  await rig.until(() => hops(commandId).every((hop) => hop === 'RETRIEVE DONE'));
  const destinationAccountId = 'ben';
  await rig.ask({ type: 'transfer.refresh', destinationAccountId, accountIds: ['anna'] });
  const plan = { commandId: randomUUID(), destinationAccountId, members: members(['1', '2']) };
  expect((await rig.ask({ type: 'transfer.plan', ...plan })).blocked).toEqual([]);
});
