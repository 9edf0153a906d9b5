/*
 * Drives whole desks against a simulated Steam on a clock moved by hand, and checks when accounts
 * connect, wait or stay out. `open` builds a rig for the first few names and `phases` reads back
 * how each account stands, so a test is mostly a row of clock steps between such readings. Two
 * desks can stand beside each other on one Steam, where the tests count the logons of both. The
 * last test builds its own rig, because its account needs items.
 */
import { expect, onTestFinished, test } from 'vitest';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { steamAccount } from '#sandbox/steam/accounts.ts';
import { steamItem } from '#sandbox/steam/items.ts';

const MINUTE_MS = 60_000;
const NAMES = ['anna', 'ben', 'cleo', 'dora', 'emil'];

/**
 * Closes the rig when the test ends, also when it has failed. The numbers start at 1, so `open(3)`
 * makes anna 1, ben 2 and cleo 3.
 */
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
  await first.clock.forward(3 * 60 * MINUTE_MS);
  expect(await phases(first)).toEqual(Array(3).fill('CONNECTED'));
  const waiting = await second.ask({ type: 'session.status', accountIds: second.accountIds });
  for (const { phase, gc } of waiting) {
    expect(phase).toBe('BLOCKED_ELSEWHERE');
    expect(gc.detail).toContain('another computer');
    expect(gc.detail).toContain('is playing CS2 or runs this desk');
  }
  const { logons } = first.world.steam;
  // One logon from each desk makes two for an account. A desk that had logged on again during the
  // three hours would raise the number.
  expect(first.accountIds.map((name) => logons.of(name).length)).toEqual([2, 2, 2]);

  first.close();
  await second.clock.forward(3 * MINUTE_MS);
  expect(await phases(second)).toEqual(Array(3).fill('CONNECTED'));
});

test('after too many logons no account asks Steam again before it may', async () => {
  const rig = open(5);
  const { logons } = rig.world.steam;
  // Comes before the first connect, so that the first logon of each account is already refused.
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
  // No account is named here, so what stops the QR code is the rest that holds for every account.
  await expect(rig.ask({ type: 'auth.beginQr' })).rejects.toThrow('too many sign-ins');
  // Goes to exactly 30 minutes after the start, however much the steps before have used. That is
  // one minute short of the 31 that `LogonRests` waits.
  await rig.clock.forward(startMs + 30 * MINUTE_MS - rig.clock.now().getTime());
  expect(rig.accountIds.map((name) => logons.of(name).length)).toEqual(Array(5).fill(1));
  // 35 minutes after the start the rest is over, and the desk connects by itself.
  await rig.clock.forward(5 * MINUTE_MS);
  expect(await phases(rig)).toEqual(Array(5).fill('CONNECTED'));
  // Five refused logons and five that succeeded.
  expect(logons.tries).toHaveLength(10);
});

test.each([4000, 5500, 9000])(
  'a signed-out account stays out when its sign-in is cancelled %i ms after the phone approved it',
  async (ms) => {
    const rig = open(1);
    const { steam } = rig.world;
    await rig.connect();
    // The account stays known to the desk but signed out, so a cancel has to sign it out again and
    // not merely forget a token.
    await rig.ask({ type: 'session.signOut', accountId: 'anna' });
    const { challengeUrl, sessionHandle } = await rig.ask({ type: 'auth.beginQr' });
    steam.approve('anna', challengeUrl);
    await rig.clock.forward(ms);
    await rig.ask({ type: 'auth.cancel', sessionHandle });
    await rig.clock.forward(5 * MINUTE_MS);
    expect([await phases(rig), steam.linesOf('anna')]).toEqual([['SIGNED_OUT'], []]);

    const again = await rig.ask({ type: 'auth.beginQr' });
    steam.approve('anna', again.challengeUrl);
    await rig.clock.forward(10_000);
    const { sessionHandle: second } = again;
    // `SignInAttempts.poll` also binds a confirmed sign-in to its account, so the phase below
    // depends on this question.
    expect(await rig.ask({ type: 'auth.pollQr', sessionHandle: second })).toMatchObject({
      kind: 'confirmed',
    });
    await rig.clock.forward(MINUTE_MS);
    expect(await phases(rig)).toEqual(['CONNECTED']);
  },
);

test('after a restart listings go on while their owner plays, but for those that lie in a storage unit', async () => {
  const unit = steamItem('9', 1201, { customName: 'Cases' });
  const loose = Array.from({ length: 27 }, (_, at) => steamItem(String(100 + at), 7));
  const stored = steamItem('99', 7, { casketId: unit.id });
  const items = [unit, stored, ...loose];
  const rig = new EngineRig([steamAccount('anna', 1, { items })]);
  onTestFinished(() => rig.close());
  const { market, steam } = rig.world;
  const account = market.account('anna');
  account.confirms.listings = false;
  await rig.connect();
  await rig.clock.forward(10_000);
  // 28 members: the one in the storage unit and the 27 loose ones. Their local ids exist once the
  // desk has read the inventory, hence the ten seconds before.
  const members = [stored, ...loose].map(({ id }) => ({
    accountId: 'anna',
    localId: rig.database.itemByAssetId('anna', id)?.local_id ?? '',
    priceReceiveCents: 500,
  }));
  const commandId = '00000000-0000-4000-8000-000000000001';
  await rig.send({ type: 'command.submit', commandId, kind: 'LIST', members });
  rig.restart();
  steam.playElsewhere('anna', 730);
  await rig.connect();

  await rig.clock.forward(20 * MINUTE_MS);
  const { rows } = await rig.ask({ type: 'work.open', accountIds: ['anna'] });
  expect(market.listings('anna')).toHaveLength(loose.length);
  // `toMatchObject` compares the length of an array too, so exactly one member is left waiting.
  expect(rows.filter(({ memberState }) => memberState !== 'COMPLETE')).toMatchObject([
    { reason: expect.stringContaining('another computer signed into this Steam account') },
  ]);
  steam.playElsewhere('anna', null);
  await rig.clock.forward(10 * MINUTE_MS);
  expect(rig.database.command(commandId)?.state).toBe('COMPLETE');
  expect(market.listings('anna')).toHaveLength(members.length);
});
