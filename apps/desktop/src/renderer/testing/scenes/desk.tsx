import { App } from '../../app/app.tsx';
import { Desk } from '../../app/desk.ts';
import { accountEntry, deskOf } from '../fixtures.ts';
import { engineHolding, groupsOf, manyHoldings, pageOf } from '../holdings.ts';
import { picture } from '../item-fixtures.ts';
import { StandIn } from '../stand-in.ts';

/**
 * The default covers a missing parameter only: an empty `?rows=` gives 0 rows.
 */
const count = Number(new URLSearchParams(location.search).get('rows') ?? 1000);
const rows = manyHoldings(count, ['north_desk']).map((row, index) => ({
  ...row,
  matchKey: String(index),
  imageUrl: picture(row.rarity?.colour ?? ''),
}));
/**
 * Both pages are made once, and their answers ignore the command, so each request gets the same
 * rows.
 */
const tiles = pageOf(rows, count);
const groups = pageOf(groupsOf(rows), count);

Object.assign(window, {
  trading: new StandIn({
    ...deskOf([accountEntry('north_desk')]),
    ...engineHolding(rows),
    'inventory.page': () => tiles,
    'inventory.groups': () => groups,
  }),
});

const desk = new Desk();
desk.start();

/** The whole window over one account, each of whose `?rows=` items is of a kind of its own. */
export default function Scene() {
  return <App desk={desk} />;
}
