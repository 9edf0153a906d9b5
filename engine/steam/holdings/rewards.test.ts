import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { openDesk } from '#sandbox/command-desk.ts';
import { STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { Owner } from '#sandbox/steam/owner.ts';

const FRACTURE_CASE = 4698;
const MINUTE = 60_000;

/** A trader with two cases like those that he may choose as a reward. */
async function openCases() {
  const cases = ['101', '102'].map((id) => steamItem(id, FRACTURE_CASE));
  const { rig } = await openDesk({ anna: cases, ben: [] });
  const held = async () => {
    const page = await rig.ask({ type: 'inventory.page', accountIds: ['anna'] });
    const rows = page.kind === 'page' ? page.rows : [];
    return rows.filter(({ defIndex }) => defIndex !== STORAGE_UNIT);
  };
  const heldIds = async () => (await held()).map(({ assetId }) => assetId).sort();
  return { rig, held, heldIds, owner: new Owner(rig.world.steam, 'anna') };
}

test('a weekly reward counts once its player has chosen it, and all that counts can be sent', async () => {
  const { rig, held, heldIds, owner } = await openCases();
  expect(await heldIds()).toEqual(['101', '102']);
  const seen = owner.takeReward();
  await rig.clock.forward(1000);
  expect(await heldIds()).toEqual(['101', '102', seen]);
  owner.play(true);
  const unseen = owner.takeReward();
  owner.play(false);
  await rig.clock.forward(5 * MINUTE);
  expect(await heldIds()).toEqual(['101', '102', seen, unseen]);

  const toBen = { destinationAccountId: 'ben' };
  await rig.ask({ type: 'transfer.refresh', ...toBen, accountIds: ['anna'] });
  const members = (await held()).map(({ accountId, localId }) => ({ accountId, localId }));
  const commandId = randomUUID();
  const plan = await rig.ask({ type: 'transfer.plan', commandId, ...toBen, members });
  expect(plan).toMatchObject({ quantity: 4, blocked: [], leftOut: [] });
});
