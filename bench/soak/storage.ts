import { recordedWhereabouts, whereabouts } from '#sandbox/steam/hard-week.ts';
import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import type { Area } from './area.ts';

/** Storage units, and where every item lies. */
export const storage: Area = ({ rig, ask, pick, random }) => ({
  moves: {
    rename: {
      weight: 1,
      play({ accountName: accountId, items }) {
        const unit = pick(items.filter(({ defIndex }) => defIndex === STORAGE_UNIT));
        const name = `Box ${Math.floor(random() * 1000)}`;
        if (unit) ask({ type: 'storage.rename', accountId, casketId: unit.id, name });
      },
    },
  },

  judge: () =>
    rig.world.state.accounts.flatMap(({ accountName, items }) => {
      const owned = whereabouts(items);
      const recorded = recordedWhereabouts(rig.database, accountName);
      return [
        ...owned.filter((one) => !recorded.includes(one)).map((one) => `${one} is not on record`),
        ...recorded.filter((one) => !owned.includes(one)).map((one) => `${one} is only on record`),
      ].map((fault) => `${accountName}: ${fault}`);
    }),
});
