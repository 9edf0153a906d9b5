import { expect, onTestFinished, test } from 'vitest';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';

const MINUTE_MS = 60_000;
const NAMES = ['anna', 'ben', 'cleo', 'dora', 'emil'];

function open(count: number, beside?: EngineRig): EngineRig {
  const accounts = NAMES.slice(0, count).map((name, index) => steamAccount(name, index + 1));
  const rig = new EngineRig(accounts, beside);
  onTestFinished(() => rig.close());
  return rig;
}

const phases = async (rig: EngineRig) => {
  const rows = await rig.ask({ type: 'session.status', accountIds: rig.accountIds });
  return rows.map(({ phase }) => phase);
};

test('of two desks on the same accounts one works, and the other says why it waits', async () => {
  const first = open(3);
  const second = open(3, first);
  await first.connect();
  await second.connect();
  await first.clock.forward(24 * 60 * MINUTE_MS);
  expect(await phases(first)).toEqual(Array(3).fill('CONNECTED'));
  const waiting = await second.ask({ type: 'session.status', accountIds: second.accountIds });
  for (const { phase, gc } of waiting) {
    expect(phase).toBe('BLOCKED_ELSEWHERE');
    expect(gc.detail).toContain('another computer');
    expect(gc.detail).toContain('is playing CS2 or runs this desk');
  }
  const { logons } = first.world.steam;
  for (const name of first.accountIds) expect(logons.of(name).length).toBeLessThan(10);

  first.close();
  await second.clock.forward(3 * MINUTE_MS);
  expect(await phases(second)).toEqual(Array(3).fill('CONNECTED'));
});

test('after too many logons no account asks Steam again before it may', async () => {
  const rig = open(5);
  const { logons } = rig.world.steam;
  logons.rest();
  await rig.connect();
  const startMs = rig.clock.now().getTime();
  const [row] = await rig.ask({ type: 'session.status', accountIds: ['anna'] });
  expect(row).toMatchObject({
    phase: 'DISCONNECTED',
    steam: { kind: 'signed-out', restsUntil: expect.any(String) },
    lastError: expect.stringContaining('too many sign-ins'),
  });

  // Neither a person nor a restart makes it ask sooner.
  await rig.clock.forward(10 * MINUTE_MS);
  await rig.connect();
  rig.restart();
  await rig.connect();
  await expect(rig.ask({ type: 'auth.beginQr' })).rejects.toThrow('too many sign-ins');
  await rig.clock.forward(startMs + 30 * MINUTE_MS - rig.clock.now().getTime());
  expect(rig.accountIds.map((name) => logons.of(name).length)).toEqual(Array(5).fill(1));
  await rig.clock.forward(5 * MINUTE_MS);
  expect(await phases(rig)).toEqual(Array(5).fill('CONNECTED'));
  expect(logons.tries).toHaveLength(10);
});
