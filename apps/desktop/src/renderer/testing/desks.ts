/*
 * Puts together complete sets of shell answers, one for a desk full of work and one for a desk
 * with nothing on it. Both spread the answers of smaller fixtures into one object, so where two
 * define the same command the later one wins and the order of the spreads matters.
 */
import { engineActing } from './acting.ts';
import { engineBidding, someBuyOrders } from './buy-orders.ts';
import { accountEntry, deskOf, tradersDesk } from './fixtures.ts';
import { engineHolding, manyHoldings, storageUnit } from './holdings.ts';
import { accessories, appliedValue, picture } from './item-fixtures.ts';
import { itemMarket } from './items.ts';
import { engineListing, listingsOfAllKinds } from './listings.ts';
import { afterSuspension } from './settings.ts';
import type { StandInAnswers } from './stand-in.ts';
import { engineRecording, engineTrading, ledgerEvent, order, someTrades } from './trades.ts';
import { busyDay } from './work.ts';

/** A trader's three accounts on a busy day: every section has something of every kind to show. */
export function busyDesk(): StandInAnswers {
  const accounts = ['north_desk', 'pier_nine', 'reserve_01'];
  // Three units for the cases a row may meet: ordinary, holding 1000, and empty without a name.
  const units = [
    storageUnit('north_desk', 'Redline reserve'),
    storageUnit('pier_nine', 'Knives', 1000),
    storageUnit('reserve_01', '', 0),
  ];
  const locked = new Date(Date.now() + 3 * 86_400_000).toISOString();
  // The remainders scatter special cases evenly: rows 2, 8, 14 carry accessories, rows 4, 13, 22
  // are locked for three days, and rows 7, 30, 53 cannot be traded. A false condition spreads
  // nothing.
  const holdings = [...manyHoldings(1284, accounts), ...units.map(({ item }) => item)].map(
    (row, index) => ({
      ...row,
      imageUrl: picture(row.rarity?.colour ?? '#b0c3d9'),
      ...(index % 6 === 2 && { accessories, appliedValue }),
      ...(index % 9 === 4 && { tradableAfter: locked }),
      ...(index % 23 === 7 && { cannotTrade: 1 as const }),
    }),
  );
  return {
    ...tradersDesk(),
    ...itemMarket(),
    ...afterSuspension('north_desk'),
    ...busyDay(),
    ...engineActing(['item-3']),
    ...engineBidding(someBuyOrders()),
    ...engineListing(listingsOfAllKinds(holdings.filter(({ steamListed }) => steamListed))),
    ...engineTrading(someTrades()),
    ...engineRecording(
      [order('4710'), order('4711', { state: 'UNEXPLAINED' })],
      [ledgerEvent('1')],
    ),
    ...engineHolding(
      holdings,
      units.map(({ unit }) => unit),
    ),
  };
}

/** Two connected accounts that hold nothing and have done nothing yet. */
export function newDesk(): StandInAnswers {
  // The engines are given empty lists, not left out, so their commands still have an answer.
  return {
    ...deskOf([accountEntry('north_desk'), accountEntry('pier_nine')]),
    ...itemMarket(),
    ...engineActing(),
    ...engineBidding([]),
    ...engineListing([]),
    ...engineTrading([]),
    ...engineRecording([]),
    ...engineHolding([]),
  };
}
