/*
 * Runs price changes of one market listing against a simulated Steam and a clock the tests move by
 * hand. A test opens a fresh desk, arranges how a web route will answer, submits a command, lets
 * time pass, then compares how the steps ended with the requests that reached Steam and the price
 * that stands. The arrangement and the latency have to be set before the request they are meant
 * for. Raises take effect without a confirmation, while lower prices may be held for one, so much
 * of the code is about withdrawing the latter.
 */
import { expect, test, vi } from 'vitest';
import {
  accountId,
  MINUTE,
  openListedDesk,
  openMarketDesk,
  SECOND,
} from '#sandbox/steam/market/desk.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';
import { json, page } from '#sandbox/web/simulated-web.ts';
import { SUPERSEDED_REASON } from '#shared/answers/work.ts';

/**
 * Pairs of state and error, one for each step of a command. The table tests compare with this very
 * object by `===`, so a row that expects success has to use the constant and not an equal literal.
 */
const DONE = [['DONE', null]];
/**
 * The step is done because the price did change; its reason records that a stop came too late to
 * prevent it.
 */
const DONE_TOO_LATE = [['DONE', 'withdrawn-too-late']];
/**
 * The request as a whole succeeds with `eResult` 1 and the refusal sits in `eUpdateResult`, so
 * reading the outer code alone would take it for a success.
 */
const refusedWith = (code: number) => json({ data: { eResult: 1, eUpdateResult: code } });
const COOLDOWN = json({ data: { eResult: 1, eUpdateResult: 84, csecCooldown: 120 } });
/**
 * Here the cooldown code stands in `eResult` itself and there is no `eUpdateResult` to read.
 */
const ONLY_COOLDOWN = json({ data: { eResult: 84, csecCooldown: 120 } });

/**
 * `edits` and `discards` grow as requests come in, so a test can wait on their length and read the
 * time of a request from `atMs`. The watches are set before any command is submitted, so the
 * counts start at nought.
 */
async function openDesk() {
  const desk = await openListedDesk();
  const edits = desk.web.watch('market-reprice');
  const discards = desk.web.watch('market-discard');
  return {
    ...desk,
    edits,
    discards,
    // Queries on each call, so it shows the state at that moment. Actions are found by the end of
    // their id, and the tests that expect a single row thereby also check that a change gets no
    // second discard.
    discard: () => desk.rows(`SELECT state, error FROM action WHERE id LIKE '%:discard'`),
    /** A lower price that Steam holds for the phone. */
    async lower() {
      // The listing stands at 1000, so 900 is a lowering. Returning only once the change awaits
      // its confirmation lets callers stop, confirm or restart without racing the answer.
      const change = await desk.submit('REPRICE', 900);
      await desk.rig.until(() => change.action()?.resolution === 'AWAITING_CONFIRMATION');
      return change;
    },
  };
}

test("a price that Steam states is done at once, and a walk begun earlier doesn't undo it", async () => {
  const desk = await openDesk();
  desk.web.arrange('market-listings', 'old');
  // The walk sets out under a latency of 10 s. Six seconds later the latency drops to 150 ms, so
  // the price change is sent and answered while the older listing answer is still under way.
  desk.web.latencyMs = 10 * SECOND;
  const walk = desk.rig.services.marketService.sync(accountId);
  await desk.rig.clock.forward(6 * SECOND);
  desk.web.latencyMs = 150;
  // The walk still has the way back before it.
  const change = await desk.submit('REPRICE', 1100);
  expect(await change.ended(2 * SECOND)).toEqual(DONE);
  expect(change.action()?.resolution).toBe('STATED_APPLIED');
  // The walk has to finish and count as complete. Otherwise the price below might have survived
  // merely because the walk failed.
  const walkId = await desk.rig.during(walk);
  expect(desk.rig.database.observation(accountId, walkId)?.complete).toBe(1);
  // The older answer must not bring back 1000. The buyer's price has moved along with it: 1100
  // plus 165 makes 1265.
  expect(desk.row()).toMatchObject({ price_cents: 1100, buyer_price_cents: 1265 });
  expect(desk.events('price-answer-contradicted')).toEqual([]);

  // A walk that begins after the answer does count as evidence against it, so the difference is
  // reported with both prices.
  desk.market.reprice(accountId, desk.listingId, 700);
  await desk.walk();
  expect(desk.events('price-answer-contradicted')).toMatchObject([
    { statedCents: 1100, observedCents: 700 },
  ]);
});

// Columns: the new price against a listing at 1000, what becomes of a request, how many requests
// meet that fate, the expected counts of edits and discards, and the end. For example, a raise
// refused five times is sent six times, whereas an unanswered lowering is sent once and then
// discarded once, since it might still be held for a confirmation.
test.each([
  ['a raise that was lost is sent again', 1100, 'lost', 1, [2, 0], DONE],
  ['a raise that took effect unanswered is not', 1100, 'silent', 1, [1, 0], DONE],
  ['nor is one that Steam makes late', 1100, 'overdue', 1, [1, 0], DONE],
  [
    'a raise is given up after two sends',
    1100,
    'down',
    2,
    [2, 0],
    [['FAILED', 'Steam still shows the listing at its old price after 2 attempts']],
  ],
  ['an unanswered lowering is withdrawn', 900, 'silent', 1, [1, 1], [['FAILED', 'unanswered']]],
  ['so is one that Steam makes late', 900, 'overdue', 1, [1, 1], [['FAILED', 'unanswered']]],
  [
    'an edit that is not available ends',
    900,
    ODD_ANSWERS['price-edit-unavailable'],
    1,
    [1, 0],
    [['FAILED', 'price-edit-unavailable']],
  ],
  [
    'so does a price over the limit of the wallet',
    1100,
    refusedWith(78),
    1,
    [1, 0],
    [['FAILED', 'price-over-wallet-limit']],
  ],
  ['a raise that Steam puts off is sent until it is taken', 1100, refusedWith(10), 5, [6, 0], DONE],
  ['a cooldown is waited out', 1100, COOLDOWN, 1, [2, 0], DONE],
  ['so is one that stands in place of the result', 1100, ONLY_COOLDOWN, 1, [2, 0], DONE],
  [
    'a second cooldown is not',
    1100,
    COOLDOWN,
    2,
    [2, 0],
    [['FAILED', 'Steam refused the price change twice for its price-change cooldown']],
  ],
] as const)('%s', async (_what, cents, fate, times, sends, end) => {
  const desk = await openDesk();
  desk.web.arrange('market-reprice', fate, times);
  expect(await (await desk.submit('REPRICE', cents)).ended()).toEqual(end);
  expect([desk.edits.length, desk.discards.length]).toEqual(sends);
  // Any end but `DONE` has to leave the old price of 1000, and in no case may a pending price stay
  // behind.
  expect(desk.listing).toMatchObject({
    priceCents: end === DONE ? cents : 1000,
    pendingPriceCents: null,
  });
  // Matches by identity, so it covers both rows with `COOLDOWN` but not `ONLY_COOLDOWN`. The 120
  // seconds Steam names are the 2 minutes that must lie between the two sends.
  if (fate === COOLDOWN) {
    expect(desk.edits[1]!.atMs - desk.edits[0]!.atMs).toBeGreaterThanOrEqual(2 * MINUTE);
  }
});

test.each([
  ['a code', refusedWith(2), 'unanswered'],
  ['a page', page('Not found', 404), 'unanswered'],
  ['nothing', 'down', 'withdrawal-unheard'],
] as const)(
  'a lower price and its withdrawal that meet %s leave the listing free to be taken off',
  async (_what, fate, reason) => {
    const desk = await openDesk();
    // 999 is far more than the requests this test allows, so neither route gets back to its normal
    // answer.
    desk.web.arrange('market-reprice', fate, 999);
    desk.web.arrange('market-discard', fate, 999);
    // The reason depends on the withdrawal: if Steam gave it some answer, even a useless one, the
    // change ends as unanswered; if none came, it ends as a withdrawal that was not heard.
    expect(await (await desk.submit('REPRICE', 900)).ended()).toEqual([['FAILED', reason]]);
    expect(desk.row().price_cents).toBe(1000);
    const sent = desk.edits.length + desk.discards.length;
    await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
    await desk.rig.clock.forward(60 * MINUTE);
    expect(desk.market.listings(accountId)).toEqual([]);
    // Checks two things at once: edits and discards together stayed within five, and the hour
    // after the removal added none.
    expect([sent <= 5, desk.edits.length + desk.discards.length]).toEqual([true, sent]);
  },
);

// The two runs ask for the removal at different points: while the lower price still waits for the
// phone, or after a stop and three hours of discards without an answer.
test.each([false, true])(
  'a listing comes off though Steam never answers that it forgets its lower price (stopped before: %s)',
  async (isStopped) => {
    const desk = await openDesk();
    const change = await desk.lower();
    desk.web.arrange('market-discard', 'down', 999);
    if (isStopped) {
      await change.stop();
      await desk.rig.clock.forward(3 * 60 * MINUTE);
    }
    await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
    // The limit of 20 minutes matters. An unanswered discard can go on for hours, and the removal
    // must not wait until it is given up.
    await desk.rig.until(() => desk.market.listings(accountId).length === 0, 20 * MINUTE);
  },
);

test.each([
  ['puts off', refusedWith(10)],
  ['lets wait for its cooldown', COOLDOWN],
])('another price takes the place of one that Steam %s', async (_how, answer) => {
  const desk = await openDesk();
  desk.web.arrange('market-reprice', answer);
  const slip = await desk.submit('REPRICE', 1100);
  await desk.rig.until(() => desk.edits.length === 1);
  // Gives the refusal time to arrive, so the second price meets a change that is waiting for its
  // next send and not one still on its way.
  await desk.rig.clock.forward(5 * SECOND);
  const meant = await desk.submit('REPRICE', 1200);
  expect(await slip.ended()).toEqual([['FAILED', 'Superseded by a later request']]);
  expect(await meant.ended()).toEqual(DONE);
  // Long enough for a leftover retry of 1100 to show. Two edits in all means the refused one and
  // the one at 1200.
  await desk.rig.clock.forward(30 * MINUTE);
  expect([desk.listing.priceCents, desk.edits.length]).toEqual([1200, 2]);
});

test.each([1, 24])(
  'a cooldown ends in minutes though the clock was set back by %i h',
  async (hours) => {
    const desk = await openDesk();
    desk.web.arrange('market-reprice', COOLDOWN);
    const change = await desk.submit('REPRICE', 1100);
    await desk.rig.until(() => desk.edits.length === 1);
    await desk.rig.clock.forward(SECOND);
    // A wait kept only as a time of day would now last one or 24 hours longer than the 2 minutes
    // asked for. The limit of 15 minutes below rules that out.
    desk.rig.setDeskClock(-hours * 60 * MINUTE);
    expect(await change.ended(15 * MINUTE)).toEqual(DONE);
  },
);

// The last column holds the final price and the number of edits. A correction that is taken on
// adds a second edit; one that is refused leaves the price at 1000 after a single edit.
test.each([
  ['taken on', 110_000, [110_000, 2]],
  ['refused', 190_000_000, [1000, 1]],
])(
  'a price that is out does not go out again where its correction was %s meanwhile',
  async (_how, cents, end) => {
    const desk = await openDesk();
    desk.web.arrange('market-reprice', COOLDOWN);
    desk.web.latencyMs = 10 * SECOND;
    const slip = await desk.submit('REPRICE', 1100);
    await desk.rig.until(() => desk.edits.length === 1);
    // Asked for while the first request is still out under the long latency. The catch lets the
    // test go on where the desk rejects the correction; the first price counts as superseded even
    // then.
    await desk.submit('REPRICE', cents, { oneByOne: true }).catch(() => {});
    desk.web.latencyMs = 150;
    expect(await slip.ended()).toEqual([['FAILED', SUPERSEDED_REASON]]);
    await desk.rig.clock.forward(30 * MINUTE);
    expect([desk.listing.priceCents, desk.edits.length]).toEqual(end);
  },
);

test.each([
  ['puts off', COOLDOWN],
  ['never hears of', 'lost'],
  ['takes', undefined],
] as const)(
  'a listing that is to be taken off while Steam %s a new price for it comes off after that',
  async (_how, fate) => {
    const desk = await openDesk();
    if (fate) desk.web.arrange('market-reprice', fate);
    desk.web.latencyMs = 10 * SECOND;
    const slip = await desk.submit('REPRICE', 1100);
    await desk.rig.until(() => desk.edits.length === 1);
    const remove = { type: 'listing.remove', accountId, listingId: desk.listingId } as const;
    const waits = { kind: 'AMBIGUOUS', retryAfterMs: null };
    expect(await desk.rig.ask(remove)).toMatchObject(waits);
    // Asking a second time must get the same waiting answer and not start anything of its own.
    expect(await desk.rig.ask({ ...remove })).toMatchObject(waits);
    desk.web.latencyMs = 150;
    // A lost request gets no answer, so the desk needs longer to learn what became of the price
    // than when Steam refuses or takes it.
    await desk.rig.until(
      () => desk.market.listings(accountId).length === 0,
      (fate === 'lost' ? 6 : 1) * MINUTE,
    );
    expect(await slip.ended()).toEqual(fate ? [['FAILED', SUPERSEDED_REASON]] : DONE);
    await desk.rig.clock.forward(30 * MINUTE);
    // The earlier tests show that a raise that was lost or met a cooldown is normally sent again.
    // With a removal waiting, that second send must not happen.
    expect(desk.edits).toHaveLength(1);
  },
);

type Desk = Awaited<ReturnType<typeof openDesk>>;
/**
 * Takes the command inserted last, so it has to be called right after the request it is meant to
 * stop. `pluck` makes `get` return the bare id instead of a row.
 */
const stopNewest = ({ rig }: Desk) => {
  const ids = rig.database.raw.prepare('SELECT id FROM command ORDER BY rowid DESC').pluck();
  return rig.ask({ type: 'command.stop', commandId: String(ids.get()) });
};

test.each<[string, (desk: Desk) => Promise<unknown>]>([
  [
    'was asked for again after a correction',
    async (desk) => {
      await desk.submit('REPRICE', 1200);
      await desk.submit('REPRICE', 1100);
    },
  ],
  [
    'was to be taken off, and that was stopped',
    async (desk) => {
      await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
      await stopNewest(desk);
    },
  ],
  [
    'was known before its correction was asked for and stopped',
    async (desk) => {
      // Time for the desk to find out that 1100 took effect. In the other cases the follow-up
      // comes only seconds after the unanswered request.
      await desk.rig.clock.forward(4 * MINUTE);
      await desk.submit('REPRICE', 1200);
      await stopNewest(desk);
    },
  ],
])('a price that Steam made unheard stands where it %s', async (_since, since) => {
  const desk = await openDesk();
  desk.web.arrange('market-reprice', 'silent');
  await desk.submit('REPRICE', 1100);
  await desk.rig.clock.forward(5 * SECOND);
  await since(desk);
  await desk.rig.clock.forward(60 * MINUTE);
  // Reads the simulated market itself, so a correct price in the desk's own records would not be
  // enough.
  expect(desk.market.listings(accountId)).toMatchObject([{ priceCents: 1100 }]);
});

test('a price can follow one that was just withdrawn though the clock was set back', async () => {
  const desk = await openDesk();
  await (await desk.lower()).stop();
  await desk.rig.clock.forward(SECOND);
  // Whatever was stored for the withdrawal now bears a time almost six hours ahead. It must not
  // hold back the next price until the clock has caught up.
  desk.rig.setDeskClock(-6 * 60 * MINUTE);
  await desk.rig.clock.forward(5 * MINUTE);
  expect(await (await desk.submit('REPRICE', 1100)).ended()).toEqual(DONE);
});

test('a lower price that nobody confirms is taken back though the clock was set back', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  await desk.rig.clock.forward(MINUTE);
  desk.rig.setDeskClock(-24 * 60 * MINUTE);
  // A minute of the hour had passed, so the stored deadline now seems 24 hours and 59 minutes
  // away. The change still has to end within 130 minutes of real waiting.
  expect(await change.ended(130 * MINUTE)).toEqual([['FAILED', 'not-confirmed']]);
});

test('a lower price that Steam puts off is not taken back for that', async () => {
  const desk = await openDesk();
  // Without a confirmation for lower prices the fourth send takes effect at once. Three refusals
  // then give four edits and no discard, since a refusal leaves nothing at Steam to take back.
  desk.market.account(accountId).confirms.lowerPrices = null;
  desk.web.arrange('market-reprice', refusedWith(44), 3);
  expect(await (await desk.submit('REPRICE', 900)).ended(60 * MINUTE)).toEqual(DONE);
  expect([desk.edits.length, desk.discards.length]).toEqual([4, 0]);
  expect(desk.listing.priceCents).toBe(900);
});

test.each([false, true])(
  'a lower price that nobody confirms is left alone for 59 minutes and discarded at 60 (restart: %s)',
  async (restarts) => {
    const desk = await openDesk();
    const change = await desk.lower();
    const deadlineMs = Date.parse(change.hops()[0]!.deadline_at!);
    // The hour counts from the arrival of the answer, hence the latency on top of the time of the
    // edit.
    expect(deadlineMs - desk.edits[0]!.atMs).toBe(60 * MINUTE + desk.web.latencyMs);
    if (restarts) await desk.restart();
    // Works out the rest from the present time, so it lands exactly one minute before the deadline
    // whether or not a restart came between.
    await desk.rig.clock.forward(deadlineMs - MINUTE - desk.rig.clock.now().getTime());
    expect(desk.discards).toEqual([]);
    await desk.rig.clock.forward(MINUTE + SECOND);
    expect(desk.discards.map(({ atMs }) => atMs)).toEqual([deadlineMs]);
    expect(await change.ended()).toEqual([['FAILED', 'not-confirmed']]);
    expect(desk.discard()).toEqual([{ state: 'DONE', error: null }]);
    expect(desk.listing).toMatchObject({ priceCents: 1000, pendingPriceCents: null });
  },
);

test('a lower price that is confirmed by mail in time is never discarded', async () => {
  const desk = await openDesk();
  desk.market.account(accountId).confirms.lowerPrices = 'email';
  const change = await desk.lower();
  expect(desk.rig.services.marketService.needs(change.action()!)).toMatchObject({
    what: 'Confirm the price change with the link Steam sent by e-mail',
  });
  desk.market.confirm(accountId);
  expect(await change.ended()).toEqual(DONE);
  // Passes the 60-minute deadline, where an alarm left over from the waiting would send a discard.
  await desk.rig.clock.forward(61 * MINUTE);
  expect([desk.discards, desk.row().price_cents]).toEqual([[], 900]);
});

test.each([
  ['while it waits for the phone', true],
  ['while its answer is on the way', false],
])('a stop %s discards the lower price at once', async (_when, isAnswered) => {
  const desk = await openDesk();
  desk.web.latencyMs = 2 * SECOND;
  const change = await (isAnswered ? desk.lower() : desk.submit('REPRICE', 900));
  await desk.rig.until(() => desk.edits.length > 0);
  expect(await change.stop()).toMatchObject({ state: 'STOPPED' });
  // A price already held must be discarded without time passing. One still on its way gets the 2 s
  // its answer needs, because the stop came before that answer.
  await desk.rig.clock.forward(isAnswered ? 0 : 2 * SECOND);
  expect(desk.discards).toHaveLength(1);
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  expect([change.member(), desk.listing.pendingPriceCents]).toEqual(['STOPPED', null]);
});

test('a lower price that Steam makes after its command was stopped is withdrawn', async () => {
  const desk = await openDesk();
  desk.web.arrange('market-reprice', 'overdue');
  const change = await desk.submit('REPRICE', 900);
  // The stop has to come after the request has gone out but before Steam makes the price, so the
  // desk must withdraw something it has had no answer about.
  await desk.rig.until(() => change.action()?.state === 'AWAITING_OBSERVATION');
  await change.stop();
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  await desk.rig.clock.forward(10 * MINUTE);
  expect(desk.listing).toMatchObject({ priceCents: 1000, pendingPriceCents: null });
});

test('a raised price that is asked for again, or stopped, while Steam takes it stands, and its trader reads so', async () => {
  const desk = await openDesk();
  desk.web.latencyMs = 10 * SECOND;
  const change = await desk.submit('REPRICE', 1100);
  await desk.rig.until(() => desk.edits.length === 1);
  await expect(desk.submit('REPRICE', 1100)).rejects.toThrow(
    'on its way to Steam at this very price',
  );
  // A raise waits for no confirmation, so there is nothing to discard. The stop is accepted, but
  // the price stands and the step ends as done with the reason that it came too late.
  await change.stop();
  expect(await change.ended()).toEqual(DONE_TOO_LATE);
  expect(desk.listing.priceCents).toBe(1100);
});

test('a raised price that Steam never answered can be stopped until it goes out again', async () => {
  const desk = await openDesk();
  desk.web.arrange('market-reprice', 'lost');
  const change = await desk.submit('REPRICE', 1100);
  // At 45 seconds the first send is lost and the second has not gone out. That is the gap in which
  // a stop can still succeed, as the single edit below shows.
  await desk.rig.clock.forward(45 * SECOND);
  const { rows } = await desk.rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect(rows).toMatchObject([{ canStop: 1 }]);
  await change.stop();
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  expect([desk.edits.length, desk.row().price_cents]).toEqual([1, 1000]);
});

test('a stop that comes after the confirmation says that the price has changed', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  await desk.rig.clock.forward(10 * SECOND);
  // The desk has not seen this confirmation when the stop is asked for, so it still tries a
  // discard, which then fails. The step is done, yet its member reads as failed because the stop
  // did not get its way.
  desk.market.confirm(accountId);
  await change.stop();
  expect(await change.ended()).toEqual(DONE_TOO_LATE);
  const { rows } = await desk.rig.ask({ type: 'work.open', accountIds: [accountId] });
  expect(rows.find(({ commandKind }) => commandKind === 'REPRICE')).toMatchObject({
    memberState: 'FAILED',
    reason: 'withdrawn-too-late',
  });
  expect(desk.discard()).toEqual([
    { state: 'FAILED', error: 'The lower price was confirmed before it was discarded' },
  ]);
  expect(await (await desk.submit('REPRICE', 1000)).ended()).toEqual(DONE);
});

test('a new price is taken as soon as its listing was confirmed on the phone', async () => {
  const desk = await openMarketDesk();
  desk.market.account(accountId).confirms = { listings: true, lowerPrices: null, buyOrders: false };
  const listing = await desk.submit('LIST', 1000);
  await desk.rig.clock.forward(7 * MINUTE);
  // While the listing itself still waits for the phone, its price cannot be changed. After the
  // confirmation below, the same request is accepted without a walk in between.
  await expect(desk.submit('REPRICE', 1100)).rejects.toThrow(
    'Do not confirm a wrong price: delist it and list it again',
  );
  desk.market.confirm(accountId);
  const change = await desk.submit('REPRICE', 1100);
  expect([await listing.ended(), await change.ended()]).toEqual([DONE, DONE]);
  expect(desk.market.listings(accountId)).toMatchObject([{ priceCents: 1100 }]);
});

test.each(['', 'the desk is started anew', 'the phone confirms it', 'Steam hears no cancel'])(
  'taking a listing off withdraws a lower price that waits for the phone, also where %s',
  async (meanwhile) => {
    const desk = await openDesk();
    const change = await desk.lower();
    await expect(desk.submit('RELIST', 800, { force: true })).rejects.toThrow(
      'Cancel the lower price',
    );
    // The title text doubles as the switch here and below, so rewording a title would silently
    // turn its case into the plain one. Two lost cancels mean that the third is the first to
    // arrive.
    if (meanwhile.startsWith('Steam')) desk.web.arrange('market-discard', 'lost', 2);
    await desk.rig.send({ type: 'listing.remove', accountId, listingId: desk.listingId });
    if (meanwhile.startsWith('the phone')) desk.market.confirm(accountId);
    if (meanwhile.startsWith('the desk')) await desk.restart();
    await desk.rig.until(() => desk.market.listings(accountId).length === 0);
    expect(desk.discards.length).toBeGreaterThan(0);
    await change.ended();
  },
);

test('a delist that waits for a price can be stopped, or replaced by another price', async () => {
  for (const newest of ['stop', 'price'] as const) {
    const desk = await openDesk();
    desk.web.arrange('market-reprice', 'silent');
    await desk.submit('REPRICE', 1100);
    await desk.rig.until(() => desk.edits.length === 1);
    await desk.rig.ask({ type: 'listing.remove', accountId, listingId: desk.listingId });
    const { rows } = await desk.rig.ask({ type: 'work.open', accountIds: [accountId] });
    const delist = rows.find(({ commandKind }) => commandKind === 'DELIST');
    expect(delist).toMatchObject({
      canStop: 1,
      reason: 'Waiting for Steam to show what became of the earlier price',
    });
    const commandId = delist?.commandId ?? '';
    if (newest === 'stop') await desk.rig.ask({ type: 'command.stop', commandId });
    else await desk.submit('REPRICE', 1200);
    await desk.rig.clock.forward(30 * MINUTE);
    // The silent request did change the price, so stopping the delist leaves 1100, while the newer
    // price replaces both the delist and 1100 with 1200.
    expect(desk.listing).toMatchObject({ priceCents: newest === 'stop' ? 1100 : 1200 });
    expect(desk.market.listings(accountId)).toHaveLength(1);
  }
});

test('a cancelled lower price stays known as waiting until Steam answers the cancel', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  desk.web.arrange('market-discard', 'down', 7);
  await change.stop();
  await desk.rig.clock.forward(45 * MINUTE);
  expect(change.action()).toMatchObject({
    state: 'AWAITING_OBSERVATION',
    resolution: 'DISCARD_SENT',
  });
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  // Dropping the first entry makes `n` point at the send before. The 150 ms of latency are taken
  // off because each pause starts when the previous send has failed.
  const pauses = desk.discards.slice(1).map(({ atMs }, n) => atMs - desk.discards[n]!.atMs - 150);
  // By these pauses the sends go out at about 0:00, 0:30, 2:30, 12:30 and 22:30 minutes. Seven
  // fail and the eighth is answered, so at 45 minutes the change is still open.
  expect(pauses.slice(0, 4)).toEqual([30 * SECOND, 2 * MINUTE, 10 * MINUTE, 10 * MINUTE]);
  expect([desk.discards.length, desk.listing.pendingPriceCents]).toEqual([8, null]);
});

test('a cancel that Steam does not answer for a day is told as one that came to nothing', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  desk.web.arrange('market-discard', 'down', 999);
  await change.stop();
  await desk.rig.clock.forward(25 * 60 * MINUTE);
  expect(await change.ended()).toEqual([['STOPPED', 'withdrawal-unheard']]);
  expect(desk.discard()).toEqual([
    { state: 'FAILED', error: expect.stringMatching(/^Steam answered no send/) },
  ]);
});

test.each([
  ['confirmed on the phone all the same', 'confirm', DONE_TOO_LATE],
  ['taken off the market meanwhile', 'delist', [['STOPPED', 'command-stopped']]],
] as const)(
  'a lower price whose cancel Steam does not answer ends once it is %s',
  async (_how, act, end) => {
    const desk = await openDesk();
    const change = await desk.lower();
    desk.web.arrange('market-discard', 'down', 999);
    await change.stop();
    await desk.rig.clock.forward(5 * MINUTE);
    // Either act settles the matter at the market itself, so the change must end from what the
    // desk observes there, without an answer to its discards.
    desk.market[act](accountId, desk.listingId);
    expect(await change.ended()).toEqual(end);
  },
);

test('a discard is not given up for web sessions that had just ended', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  // The watch was added first and has already counted the current request. Sends one to four
  // therefore lose their session and the fifth goes through.
  desk.web.listeners.add(({ route }) => {
    if (route === 'market-discard' && desk.discards.length <= 4) {
      desk.rig.world.steam.endWebSessions(accountId);
    }
  });
  await change.stop();
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  expect([desk.discards.length, desk.listing.pendingPriceCents]).toEqual([5, null]);
});

test('a discard waits for an account that is signed out, however long', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  await desk.rig.ask({ type: 'session.signOut', accountId });
  // The deadline passes while the account is signed out. `sendReadyDiscards` returns before
  // sending in that case, so no attempt is used up and one discard is enough after signing in.
  await desk.rig.clock.forward(90 * MINUTE);
  await desk.rig.connect();
  expect(await change.ended()).toEqual([['FAILED', 'not-confirmed']]);
  expect([desk.discards.length, desk.listing.pendingPriceCents]).toEqual([1, null]);
});

test('a discard is held while its breaker is open, and sent when that closes', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  const { governors } = desk.rig.engine.context;
  const { breaker } = governors.forMutation(accountId, 'DISCARD_SELL_LISTING_PRICE_CHANGE');
  // Opens the breaker by reporting failures to it directly, so no discard is spent. The closing
  // time is read before the stop because the held discard sets its alarm to exactly that moment.
  while (!breaker.isOpen()) breaker.failure();
  const closesAtMs = breaker.resetsAtMs();
  await change.stop();
  await change.ended();
  expect(desk.discards.map(({ atMs }) => atMs)).toEqual([closesAtMs]);
});

test('a discard that was lost with the engine is sent again', async () => {
  const desk = await openDesk();
  const change = await desk.lower();
  desk.web.arrange('market-discard', 'lost');
  await change.stop();
  // The restart comes while the lost discard is still unanswered. The new run has to revive it,
  // which gives two sends and a single recovery event.
  await desk.restart();
  expect(await change.ended()).toEqual([['STOPPED', 'command-stopped']]);
  expect([desk.discards.length, desk.listing.pendingPriceCents]).toEqual([2, null]);
  expect(desk.events('price-discard-recovered')).toHaveLength(1);
});

test.each([
  ['awaiting-confirmation', undefined, 'awaitConfirmationOf'],
  ['cooldown', COOLDOWN, 'reviveRefusedAction'],
] as const)(
  'an answer of %s that could only be stored is made use of',
  async (answer, said, write) => {
    const desk = await openDesk();
    if (said) desk.web.arrange('market-reprice', said);
    // Only the first write of the answer throws; later calls reach the real method. The answer
    // thus survives in storage and the repair has to act on it. In the cooldown row the price is
    // then sent again before it can await confirmation.
    vi.spyOn(desk.rig.database, write).mockImplementationOnce(() => {
      throw new Error('disk hiccup');
    });
    const change = await desk.submit('REPRICE', 900);
    await desk.rig.until(() => change.action()?.resolution === 'AWAITING_CONFIRMATION');
    expect(desk.events('price-answer-repaired')).toMatchObject([{ answer }]);
  },
);

test.each([
  ['HUMAN', 1050, DONE, 1],
  ['HUMAN', 1100, [['FAILED', expect.stringMatching(/is already at that price$/)]], 0],
  ['STRATEGY', 1050, [['FAILED', expect.stringMatching(/moved from 1000 to 1050 cents/)]], 0],
] as const)(
  "a %s's change of a listing that moved to %i meanwhile",
  async (authority, moved, end, sends) => {
    const desk = await openDesk();
    const localIds = [desk.localId()];
    await desk.rig.ask({ type: 'authority.set', accountId, localIds, authority });
    const heldUntil = new Date(desk.rig.clock.now().getTime() + MINUTE).toISOString();
    // Holds the change back for a minute, so the walk can report the moved price before anything
    // is sent.
    desk.book().setRepriceReadyAt(accountId, desk.listingId, heldUntil);
    const change = await desk.submit('REPRICE', 1100, { authority });
    await desk.rig.clock.forward(SECOND);
    desk.market.reprice(accountId, desk.listingId, moved);
    await desk.walk();
    expect([await change.ended(), desk.edits.length]).toEqual([end, sends]);
    // Only the first row sends: a person's 1100 still makes sense from 1050, so the change takes
    // 1050 as its new starting price. A strategy chose its price on the basis of 1000, so its
    // change fails instead.
    const refrozen = sends > 0 ? [{ admittedAt: 1000, sentAt: moved }] : [];
    expect(desk.events('price-change-refrozen')).toMatchObject(refrozen);
  },
);

// A sale ends the member as sold, while a listing that was merely taken off puts it back in the
// queue. Neither needs a discard, since the held price went with the listing.
test.each([
  ['buyerBuys', 'SOLD', ['STOPPED', 'The listing sold while its price change was open']],
  ['delist', 'QUEUED', ['FAILED', 'The listing left the market before its price changed']],
] as const)('a waiting change ends when the listing leaves by %s', async (act, member, end) => {
  const desk = await openDesk();
  const change = await desk.lower();
  desk.market[act](accountId, desk.listingId);
  expect([await change.ended(), change.member()]).toEqual([[end], member]);
  expect(desk.discards).toEqual([]);
});

test('a relist whose listing sells before the delist takes ends sold', async () => {
  const desk = await openDesk();
  // Sells the listing at the moment the delist request comes in, after the desk has committed to
  // it. Both the delist and the step that would list again must then stop, or an item already sold
  // would be offered once more.
  desk.web.listeners.add(({ route }) => {
    if (route === 'market-delist') desk.market.buyerBuys(accountId, desk.listingId);
  });
  const relist = await desk.submit('RELIST', 1200);
  expect(await relist.ended()).toEqual([
    ['STOPPED', 'Sold before the cancel took'],
    ['STOPPED', 'Sold before the chain reached it'],
  ]);
  expect(relist.member()).toBe('SOLD');
});
