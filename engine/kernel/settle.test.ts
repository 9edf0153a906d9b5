import { expect, test } from 'vitest';
import type { ObservationRow } from '#engine/db/reads/observations.ts';
import { putAccount, putObservation } from '#engine/db/testing.ts';
import type { Services } from './services.ts';
import { SettleCoordinator } from './settle.ts';
import { idle } from './testing/clock.ts';
import { openTestContext } from './testing/context.ts';

/** A coordinator over services that note what they are asked to judge. */
function settling(judge: (line: string) => void = () => {}) {
  const context = openTestContext();
  putAccount(context.database, 'anna');
  const log: string[] = [];
  // The line is logged before `judge` runs, so a service that throws still shows up in the log.
  const note = (line: string) => {
    log.push(line);
    judge(line);
  };
  const services = {
    storageService: {
      // Without an item list the log says “all”; with one, the template joins the ids with commas.
      reconcile: (_account: string, items?: string[]) => note(`storage ${items ?? 'all'}`),
    },
    marketService: { reconcile: ({ id }: ObservationRow) => note(`market ${id}`) },
    buyOrderService: { reconcile: ({ id }: ObservationRow) => note(`buy orders ${id}`) },
    inGameStore: { reconcile: () => note('store') },
    csfloatSelling: { reconcile: () => note('selling') },
    csfloatBuying: { reconcile: () => note('buying') },
    confirmations: { reconcile: () => note('confirmations') },
  } as unknown as Services;
  // The last argument is called at the end of a round with the surfaces that were observed.
  const settler = new SettleCoordinator(
    context,
    () => services,
    (_account, surfaces) => note(`wakes for ${[...surfaces].join(' ')}`),
  );
  const observed = (surface: string, complete = true, scopeId?: string) =>
    context.signals.emit({
      kind: 'observed',
      accountId: 'anna',
      surface,
      complete,
      observationId: 1,
      scopeId,
    });
  const moved = (targetId: string) =>
    context.signals.emit({
      kind: 'mutation-settled',
      accountId: 'anna',
      actionKind: 'STORE_IN_CASKET',
      outcome: 'AMBIGUOUS',
      targetId,
    });
  const errors = () =>
    context.database.events('anna').map(({ payload_json }) => JSON.parse(payload_json));
  return { context, settler, log, observed, moved, errors };
}

/**
 * Market and buy orders are absent, since they are judged only when there is a complete
 * `steam-market` walk to go by.
 */
const everyone = ['storage all', 'store', 'selling', 'buying', 'confirmations'];

test('a burst of ten observations is judged once, and one broken service stops no other', async () => {
  const { context, settler, log, observed, errors } = settling((line) => {
    if (line.startsWith('market')) throw new Error('Odd listing.');
  });
  const walk = putObservation(context.database, 'anna', 'steam-market');
  for (let signal = 0; signal < 5; signal += 1) {
    observed('steam-market');
    observed('gc-inventory');
  }
  // Ten signals have been emitted by now, yet none was judged on the spot.
  expect(log).toEqual([]);
  await settler.settled('anna');
  expect(log).toEqual([
    'storage all',
    `market ${walk}`,
    `buy orders ${walk}`,
    'store',
    'selling',
    'buying',
    'confirmations',
    'wakes for steam-market gc-inventory',
  ]);
  // The failure is recorded as an event under the service's name, and the services after it still
  // ran.
  expect(errors()).toEqual([{ reconciler: 'market', message: 'Odd listing.' }]);
});

test('listings are not judged by a walk that broke off, however good the one before it was', async () => {
  const { context, settler, log, observed } = settling();
  putObservation(context.database, 'anna', 'steam-market');
  putObservation(context.database, 'anna', 'steam-market', { complete: 0, error: 'HTTP 500' });
  observed('steam-market', false);
  await settler.settled('anna');
  expect(log).toEqual([]);
  // This does set off a round, but the newest market walk is still the broken one, so both market
  // judgements stay out.
  observed('steam-wallet');
  await settler.settled('anna');
  expect(log).toEqual([...everyone, 'wakes for steam-wallet']);
});

test('word of single items judges those items; anything else judges all of them', async () => {
  const { settler, log, observed, moved } = settling();
  moved('item-42');
  observed('gc-event', true, 'item-7');
  await settler.settled('anna');
  expect(log[0]).toBe('storage item-42,item-7');
  log.length = 0;
  moved('item-42');
  // One observation without a scope id widens the whole round, so the single item named before it
  // is not listed separately.
  observed('gc-inventory');
  await settler.settled('anna');
  expect(log[0]).toBe('storage all');
});

test('an account that is held is judged when the last hold ends', async () => {
  const { settler, log, observed } = settling();
  await settler.hold('anna', async () => {
    observed('gc-inventory');
    await settler.hold('anna', async () => observed('steam-wallet'));
    // `settled` has to return during a hold, or the code inside the hold would wait for its own
    // end.
    await settler.settled('anna');
    await idle();
    expect(log).toEqual([]);
  });
  await settler.settled('anna');
  // What both holds observed is judged in one round.
  expect(log).toEqual([...everyone, 'wakes for gc-inventory steam-wallet']);
});

test('who waits when a hold begins is freed when it ends, though nothing is left to judge', async () => {
  const { settler, observed } = settling();
  observed('gc-inventory');
  // This already judges the observation, so the hold below ends with no work left over.
  settler.settleNow('anna');
  const waiting = settler.settled('anna').then(() => 'settled');
  await settler.hold('anna', idle);
  // Racing against `idle` makes a waiter that is never freed fail the comparison instead of
  // hanging the test.
  expect(await Promise.race([waiting, idle()])).toBe('settled');
});

test('settling now judges everything even when nothing was observed', () => {
  const { settler, log } = settling();
  settler.settleNow('anna');
  // No surface was observed, so the joined list is empty and the line ends in a space.
  expect(log).toEqual([...everyone, 'wakes for ']);
});

test('what a service brings about while it judges is judged before anyone hears “settled”', async () => {
  // Without this flag each round would observe the wallet again and settling would never end.
  let bought = false;
  const { settler, log, observed } = settling((line) => {
    if (line !== 'store' || bought) return;
    bought = true;
    observed('steam-wallet');
  });
  observed('gc-inventory');
  await settler.settled('anna');
  // The wallet observed during the first round gets a full second round, and `settled` resolves
  // only after both.
  expect(log).toEqual([
    ...everyone,
    'wakes for gc-inventory',
    ...everyone,
    'wakes for steam-wallet',
  ]);
});

test('a settle that fails frees who waited, and the next one who asks sets off another', async () => {
  let broken = true;
  // The wake call belongs to no single service, so its failure breaks the round and is recorded
  // under `settle`.
  const { settler, log, observed, errors } = settling((line) => {
    if (broken && line.startsWith('wakes')) throw new Error('The disk is full.');
  });
  observed('gc-inventory');
  await settler.settled('anna');
  expect(errors()).toEqual([{ reconciler: 'settle', message: 'The disk is full.' }]);
  log.length = 0;
  await idle();
  // After a failure nothing is tried again until someone asks.
  expect(log).toEqual([]);
  broken = false;
  await settler.settled('anna');
  // The surface from the failed round was kept, as no new observation was emitted.
  expect(log).toEqual([...everyone, 'wakes for gc-inventory']);
});

test('stopping frees who waits and judges nothing more', async () => {
  const { settler, log, observed } = settling();
  observed('gc-inventory');
  const waiting = settler.settled('anna');
  settler.stop();
  await waiting;
  // Emitted after the stop, to show that later signals start no round either.
  observed('steam-wallet');
  await idle();
  expect(log).toEqual([]);
});
