import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { isFinalStep } from '#engine/db/schema/alphabets.ts';
import { steps } from '#engine/db/work/steps.ts';
import { connectKey, rifle } from '../csfloat/testing.ts';
import { openRig } from '../testing.ts';
import { type SteamAccount, steamAccount } from './accounts.ts';

const MINUTE = 60_000;
const HEALTHY = ['anna', 'ben', 'cleo'];
const ODD: Partial<SteamAccount>[] = [
  { hasFamilyView: true },
  { isDenied: true },
  { isDenied: true },
  { lacksGame: true },
  { lacksWallet: true },
  { shutWith: 73 },
  { guard: ['email-code'] },
  { playingElsewhere: 730 },
];

/** How many seconds each change of three traders takes until its venue has it, over three hours. */
async function trade(odd: Partial<SteamAccount>[]): Promise<number[]> {
  const itemsOf = (number: number) => [1, 2, 3, 4, 5, 6].map((id) => rifle(`${number}0${id}`));
  const accounts = [
    ...HEALTHY.map((name) => [name, {}] as const),
    ...odd.map((what, index) => [`odd${index}`, what] as const),
  ].map(([name, rest], index) =>
    steamAccount(name, index + 1, { items: itemsOf(index + 1), ...rest }),
  );
  const rig = openRig(...accounts);
  const { market, csfloat, trades } = rig.world;
  for (const name of HEALTHY) market.account(name).confirms.listings = false;
  for (const name of HEALTHY) market.account(name).isGoodDay = true;
  await rig.connect();
  for (const name of HEALTHY) await connectKey(rig, name);
  await rig.clock.forward(10 * MINUTE);
  const seconds: number[] = [];
  const passed = async (holds: () => boolean) => {
    const beganMs = rig.clock.now().getTime();
    await rig.until(holds, 120 * MINUTE);
    seconds.push((rig.clock.now().getTime() - beganMs) / 1000);
  };
  const isDone = (commandId: string) => () =>
    steps(rig.database, commandId).length > 0 && steps(rig.database, commandId).every(isFinalStep);
  for (let round = 0; round < 2; round += 1) {
    for (const accountId of HEALTHY) {
      const [sold, floated] = rig.database.items(accountId).slice(2 * round);
      const [listing, contract, sale] = [randomUUID(), randomUUID(), randomUUID()];
      const member = { accountId, localId: sold?.local_id ?? '', priceReceiveCents: 500 };
      await rig.ask({
        type: 'command.submit',
        commandId: listing,
        kind: 'LIST',
        members: [member],
      });
      await passed(isDone(listing));
      const members = [{ accountId, localId: floated?.local_id ?? '', priceCents: 500 }];
      await rig.ask({ type: 'csfloat.list', commandId: contract, members });
      await passed(isDone(contract));

      const { id: contractId } = csfloat.stall(accountId).at(-1)!;
      const { id: tradeId } = csfloat.buyerBuys(accountId, contractId);
      await rig.ask({ type: 'refresh.now', accountIds: [accountId] });
      await rig.ask({ type: 'csfloat.deliver', accountId, commandId: sale, tradeId });
      await passed(() => csfloat.trade(accountId, tradeId).state === 'pending');
      const operationId = `${sale}:CSFLOAT_ACCEPT`;
      await rig.ask({ type: 'csfloat.deliveryRefresh', accountId, operationId });
      await passed(() => trades.offers(accountId).length > round);
    }
    await rig.clock.forward(80 * MINUTE);
  }
  return seconds;
}

test('a desk with an account of each odd kind trades as fast as without', async () => {
  const sumOf = (seconds: number[]) => seconds.reduce((sum, one) => sum + one, 0);
  const [without, beside] = [await trade([]), await trade(ODD)];
  expect(beside).toHaveLength(without.length);
  expect(sumOf(beside)).toBeLessThan(sumOf(without) + 5);
});
