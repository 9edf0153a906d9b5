import { expect, test } from 'vitest';
import { accountId, MINUTE, openListedDesk } from '#sandbox/steam/market/desk.ts';

test.each([
  ['the new price', true, 'COMPLETE'],
  ['the old price', false, 'SOLD'],
])(
  'a listing that sold at %s before a look showed it is told so',
  async (_price, isConfirmed, state) => {
    const { rig, market, listingId, submit } = await openListedDesk();
    market.account(accountId).confirms.listings = true;
    await submit('REPRICE', 900);
    await rig.clock.forward(MINUTE);
    if (isConfirmed) market.confirm(accountId);
    market.buyerBuys(accountId, listingId);
    await rig.clock.forward(20 * MINUTE);
    const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
    expect(rows.map(({ commandKind, memberState }) => [commandKind, memberState])).toEqual([
      ['REPRICE', state],
    ]);
  },
);

const FOREIGN = { cents: 1305, feeCents: 195, currency: 8 };

test.each([
  ['', undefined, undefined],
  [' to a buyer with other money, which brought a cent more', FOREIGN, 901],
])(
  'a price that was taken back too late is told as a failure where the item sold at it%s',
  async (_buyer, paid, receivedCents) => {
    const { rig, market, listingId, submit } = await openListedDesk();
    market.account(accountId).confirms.listings = true;
    const change = await submit('REPRICE', 900);
    await rig.clock.forward(MINUTE);
    market.confirm(accountId);
    market.buyerBuys(accountId, listingId, paid, receivedCents);
    await change.stop();
    await rig.clock.forward(20 * MINUTE);
    const { rows } = await rig.ask({ type: 'work.open', accountIds: [accountId] });
    expect(rows.map(({ memberState, reason }) => [memberState, reason])).toEqual([
      ['FAILED', 'sold-at-withdrawn-price'],
    ]);
  },
);
