import { expect, test, vi } from 'vitest';
import { openAnnasDesk } from '#sandbox/csfloat/testing.ts';
import { STRANGER } from '#sandbox/steam/trades/trades.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import type { Table } from './area.ts';
import { words } from './words.ts';

const HOUR_MS = 60 * 60_000;

async function judged() {
  const desk = await openAnnasDesk();
  const { rig, trades } = desk;
  const faults: string[] = [];
  const asked: RuntimeCommand[] = [];
  words({ rig, asked, fault: (sentence) => faults.push(sentence) } as Partial<Table> as Table);
  const offer = (assetId: string) => trades.send({ from: 'anna', to: STRANGER, gives: [assetId] });
  const seen = offer('101');
  await desk.look();
  return { ...desk, faults, asked, offer, seen };
}

test('an offer that Steam hides is no fault of the desk, whether it has come or gone meanwhile', async () => {
  const { rig, trades, web, faults, offer, seen } = await judged();
  web.formOf = ({ name }, answer) =>
    name === 'trade-offers' ? { ...answer, body: '{"response":{"next_cursor":0}}' } : answer;
  trades.deny(seen.id);
  offer('102');
  await rig.clock.forward(8 * HOUR_MS);
  web.formOf = (_route, answer) => answer;
  await rig.clock.forward(3 * HOUR_MS);
  expect(faults).toEqual([]);
});

test('an offer that Steam shows, and the desk keeps to itself, is a fault', async () => {
  const { rig, faults, seen } = await judged();
  const { send } = rig;
  vi.spyOn(rig, 'send').mockImplementation((command) =>
    command.type === 'waiting.open' ? Promise.resolve({ rows: [] }) : send.call(rig, command),
  );
  await rig.clock.forward(3 * HOUR_MS);
  expect(faults).toEqual([expect.stringContaining(`TRADE_OFFER ${seen.id} at null is not told`)]);
});

test.each([
  ['a press', 0],
  ['nobody', 1],
])('a sale that had failed, and is accepted after all, was asked for by %s', async (who, wrong) => {
  const { rig, csfloat, web, faults, asked, look, submit } = await judged();
  const sale = csfloat.buyerBuys('anna', csfloat.list('anna', '102', 500).id);
  await look();
  web.arrange('csfloat-accept', 'lost', 4);
  const operationId = await submit({ type: 'csfloat.deliver', tradeId: sale.id });
  await rig.clock.forward(2 * HOUR_MS);
  const press = { type: 'csfloat.deliveryRefresh', accountId: 'anna', operationId } as const;
  if (who === 'a press') asked.push(press);
  await rig.ask(press);
  await rig.clock.forward(2 * HOUR_MS);
  expect([sale.state, faults.length]).toEqual(['pending', wrong]);
});
