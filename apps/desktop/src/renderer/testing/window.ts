import { tradersDesk } from './fixtures.ts';
import { engineHolding, manyHoldings } from './holdings.ts';
import { picture } from './item-fixtures.ts';
import { StandIn } from './stand-in.ts';

const holdings = manyHoldings(1284, ['north_desk', 'pier_nine', 'reserve_01']).map((row) => ({
  ...row,
  imageUrl: picture(row.rarity?.colour ?? '#b0c3d9'),
}));

// In the browser's console `standIn.fail('session.connect', 'Steam did not answer.')` and its
// neighbours show how the window takes it.
const standIn = new StandIn({ ...tradersDesk(), ...engineHolding(holdings) });
Object.assign(window, { trading: standIn, standIn });
