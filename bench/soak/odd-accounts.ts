import type { Area } from './area.ts';

/** With fewer there would be nobody left to trade with. */
const FEWEST = 5;

/** One account has Family View on, and another lacks CS2, until the end. The others trade beside them. */
export const oddAccounts: Area = ({ rig }) => {
  const { accounts } = rig.world.state;
  const [kid, newcomer] = accounts.length < FEWEST ? [] : accounts.slice(-2);
  if (kid) kid.hasFamilyView = true;
  if (newcomer) newcomer.lacksGame = true;
  return {
    moves: {},
    windDown() {
      if (kid) delete kid.hasFamilyView;
      if (newcomer) delete newcomer.lacksGame;
    },
    judge: () => [],
  };
};
