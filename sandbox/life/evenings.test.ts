/*
 * Runs the engine through twenty-four hours of the rig's clock while the account's owner plays now
 * and then, and afterwards compares where the database places the items with where the simulated
 * Steam has them.
 */
import { expect, onTestFinished, test } from 'vitest';
import { EngineRig } from '../engine-rig.ts';
import { steamAccount } from '../steam/accounts.ts';
import { recordedWhereabouts, whereabouts } from '../steam/hard-week.ts';
import { float, STORAGE_UNIT, steamItem } from '../steam/items.ts';
import { letOwnersPlay } from './evenings.ts';

const MINUTE_MS = 60_000;

test('the morning after a game the desk knows every item, and where its owner has put it', async () => {
  const skin = (id: number) =>
    steamItem(String(id), 7, { attributes: { 6: float(44), 7: float(id), 8: float(0.2) } });
  const items = [
    ...Array.from({ length: 40 }, (_, at) => skin(100 + at)),
    ...Array.from({ length: 10 }, (_, at) => steamItem(String(200 + at), 4001)),
    steamItem('900', STORAGE_UNIT, { customName: 'Box' }),
  ];
  const rig = new EngineRig([steamAccount('anna', 1, { items })]);
  onTestFinished(() => rig.close());
  await rig.connect();
  const anna = rig.world.steam.account('anna');
  letOwnersPlay(rig.world);
  let looksAtPlay = 0;
  for (let minute = 0; minute < 24 * 60; minute += 5) {
    await rig.clock.forward(5 * MINUTE_MS);
    if (anna.playingElsewhere !== null) looksAtPlay += 1;
  }
  // The smaller of the two counts must exceed five, so both do. Without enough play and enough
  // items made, the comparison at the end could pass without having tested much.
  expect(Math.min(looksAtPlay, anna.itemsMade ?? 0)).toBeGreaterThan(5);
  await rig.until(() => anna.playingElsewhere === null, 60 * MINUTE_MS);
  await rig.clock.forward(10 * MINUTE_MS);
  expect(recordedWhereabouts(rig.database, 'anna')).toEqual(whereabouts(anna.items));
});
