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
