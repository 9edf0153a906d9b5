import { expect, test } from 'vitest';
import { BOX, ids, inUnit, loose, openDesk } from '#sandbox/command-desk.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import { Owner } from '#sandbox/steam/owner.ts';

const MINUTE = 60_000;
const NIGHT = 8 * 60 * MINUTE;
const ALL = ids(40);

/** The trader has all items stored or fetched, and a quarter of them has arrived. */
async function openAmidMove(kind: 'STORE' | 'RETRIEVE') {
  const isStore = kind === 'STORE';
  const desk = await openDesk({ anna: isStore ? loose(ALL) : inUnit(BOX, ALL), ben: [] });
  const { rig, submit, members, hops, within } = desk;
  const commandId = await submit(
    kind,
    members(ALL, isStore ? { destinationCasketId: BOX } : undefined),
  );
  const arrived = () => within(isStore ? BOX : null);
  await rig.until(() => arrived().length >= ALL.length / 4);
  const unfinished = () => hops(commandId).filter((hop) => !hop.endsWith('DONE'));
  return { rig, arrived, unfinished };
}

test.each<['STORE' | 'RETRIEVE', string, (rig: EngineRig) => unknown]>([
  ['STORE', 'a night with the lid closed', (rig) => rig.closeLid(NIGHT)],
  ['RETRIEVE', 'a night with the lid closed', (rig) => rig.closeLid(NIGHT)],
  ['STORE', 'half a minute on the way to another network', (rig) => rig.closeLid(MINUTE / 2)],
  [
    'STORE',
    'a night after which only another account is off the line',
    (rig) => rig.closeLid(NIGHT, 'ben'),
  ],
  ['STORE', 'a clock that is set forward', (rig) => rig.setDeskClock(NIGHT)],
  [
    'STORE',
    'a night after which the network comes back late',
    async (rig) => {
      await rig.closeLid(NIGHT);
      rig.world.steam.online = false;
      await rig.clock.forward(MINUTE);
      rig.world.steam.online = true;
    },
  ],
])('a %s outlives %s, and nothing reads as failed', async (kind, _what, happen) => {
  const { rig, arrived, unfinished } = await openAmidMove(kind);
  await happen(rig);
  await rig.clock.forward(2 * MINUTE);
  expect([unfinished(), arrived()]).toEqual([[], ALL]);
});

test('what its owner takes out again while the lid is closed stays outside', async () => {
  const { rig, arrived, unfinished } = await openAmidMove('STORE');
  await rig.closeLid(NIGHT);
  const owner = new Owner(rig.world.steam, 'anna');
  const taken = arrived();
  for (const id of taken) void owner.fetch(id);
  await rig.clock.forward(10 * MINUTE);
  expect(arrived()).toEqual(ALL.filter((id) => !taken.includes(id)));
  for (const hop of unfinished()) expect(hop).toContain('may have been moved back by hand');
});
