import { expect, test } from 'vitest';
import { BOX, loose, openDesk } from '#sandbox/command-desk.ts';
import { steamItem, TRADE_PROTECTED, uint32 } from '#sandbox/steam/items.ts';
import { Owner } from '#sandbox/steam/owner.ts';
import { Wishes } from './wishes.ts';

test('an item that is refused at once among others is wanted where it was wanted before', async () => {
  const attributes = { [TRADE_PROTECTED]: uint32(2_000_000_000) };
  const { rig, members, submit } = await openDesk({
    anna: [steamItem('1', 7, { attributes })],
    ben: loose(['2']),
  });
  const wishes = new Wishes(rig);
  new Owner(rig.world.steam, 'anna').play(true);
  await rig.clock.forward(60_000);
  const terms = { destinationCasketId: BOX };
  const both = [...members(['1'], terms), ...members(['2'], terms, 'ben')];
  const commandId = await submit('STORE', both);
  const [refused] = rig.database.raw
    .prepare("SELECT input_json ->> '$.refusal' FROM command_member WHERE command_id = ?")
    .pluck()
    .all(commandId);
  expect(refused).toBe('Trade-protected items cannot be stored');
  expect(wishes.unmet()).toEqual([expect.stringContaining('is with ben in null')]);
  await rig.clock.forward(60_000);
  expect(wishes.unmet()).toEqual([]);
});
