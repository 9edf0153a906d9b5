/*
 * Simulates a stretch of trading on a manual clock and reports what went wrong. The clock, Steam's
 * world, the vault, the venues and the database file outlast each engine run, while a kill
 * replaces the run on top of them. People act on the current run at random moments; then the
 * venues turn calm, open work settles, and the record is compared with what the venues and the
 * world hold. All chance comes from the seed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ManualClock } from '#engine/kernel/testing/clock.ts';
import { dice } from '#sandbox/dice.ts';
import { type SteamAccount, steamAccount } from '#sandbox/steam/accounts.ts';
import { recordedWhereabouts, whereabouts } from '#sandbox/steam/hard-week.ts';
import { STORAGE_UNIT, type SteamItem, steamItem } from '#sandbox/steam/items.ts';
import { signedInVault } from '#sandbox/steam/testing.ts';
import { SteamWorld } from '#sandbox/steam/world.ts';
import { EngineRun } from './engine-run.ts';
import { tooManyRequests } from './limits.ts';
import { People } from './people.ts';
import { misjudged, sentActions, unprovenResends } from './proofs.ts';
import { PlayedVenues, type VenueRequest } from './venues.ts';

const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;
const HOUR_MS = 60 * MINUTE_MS;
const DOZEN = 12;

export interface DayPlan {
  hours: number;
  accounts: number;
  unitsEach: number;
  /** How often the engine is killed. */
  kills: number;
  seed: number;
}

export interface DayReport {
  /** What went wrong and should not have. */
  faults: string[];
  requests: VenueRequest[];
  startedMs: number;
  /** The changes that were sent, those sent again, and those whose answer a kill cut off. */
  sent: number;
  resent: number;
  cutOff: number;
}

/** Lives through a day on which traders are busy, venues fail, lines drop and the engine dies. */
export async function liveThroughDay(plan: DayPlan): Promise<DayReport> {
  const random = dice(plan.seed);
  // The engine's own jitter must be the same in every run too.
  Math.random = random;
  const clock = new ManualClock();
  const nowMs = () => clock.now().getTime();
  const startedMs = nowMs();
  const accounts = Array.from({ length: plan.accounts }, (_, index) => trader(index + 1, plan));
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-day-'));
  const around = {
    path: join(folder, 'trading.sqlite'),
    clock,
    world: new SteamWorld(clock, accounts),
    vault: signedInVault(accounts, clock.now()),
    venues: new PlayedVenues(clock, random),
  };
  const { venues } = around;
  const people = new People(around, random);
  const faults: string[] = [];
  // One entry for each start of the engine, the first included. The checks on resends and on
  // request limits both need them.
  const startsMs: number[] = [];
  const open = () => {
    startsMs.push(nowMs());
    return new EngineRun(around);
  };
  // Takes the loop faults along, because the next run begins with a new loop clock and an empty
  // list.
  const kill = () => {
    run.kill();
    faults.push(...run.loops.faults);
  };

  let run = open();
  for (let killed = 0; killed <= plan.kills; killed += 1) {
    // Splits the time into one stretch more than there are kills. With 24 hours and 4 kills the
    // stretches end after 4.8, 9.6, 14.4, 19.2 and 24 hours, and the last ends without a kill.
    const untilMs = startedMs + ((killed + 1) / (plan.kills + 1)) * plan.hours * HOUR_MS;
    while (nowMs() < untilMs) {
      await clock.forward(random() * MINUTE_MS);
      people.doSomething(run);
    }
    if (killed === plan.kills) break;
    // In the middle of a busy moment.
    for (const _ of accounts) people.doSomething(run);
    await clock.forward(random() * SECOND_MS);
    kill();
    run = open();
  }

  // Once the venues answer and somebody looks, everything that waits is decided.
  venues.calm = true;
  // Four rounds of twenty minutes, each followed by a refresh of every account that is not
  // awaited: only this loop moves the clock on.
  for (let looks = 0; looks < 4; looks += 1) {
    await clock.forward(20 * MINUTE_MS);
    for (const { accountName } of accounts) void people.refresh(run, accountName);
  }
  await clock.forward(5 * MINUTE_MS);
  const sent = sentActions(run.database);
  // The record has to be judged before the last kill, which closes the database.
  faults.push(...unprovenResends(run.database, startsMs), ...misjudged(run.database, venues));
  for (const { accountName, items } of accounts) {
    // Compared as joined text, so the order of the entries counts as well as their content.
    const known = recordedWhereabouts(run.database, accountName);
    if (known.join() !== whereabouts(items).join()) {
      faults.push(`${accountName}'s items lie elsewhere than the record says`);
    }
  }
  // Also collects the last run's loop faults, and closes the database before its folder is
  // removed.
  kill();
  rmSync(folder, { recursive: true });
  faults.push(...people.faults, ...venues.faults, ...tooManyRequests(venues.requests, startsMs));
  return {
    faults,
    requests: venues.requests,
    startedMs,
    sent: sent.length,
    resent: sent.filter(({ attempts }) => attempts.length > 1).length,
    cutOff: sent.filter(({ attempts }) => attempts.some((one) => one.finished_at === null)).length,
  };
}

/**
 * Ids are built so that none repeats: trader 3 has loose items 300000 to 300011, a first unit
 * 301000 and its contents 301001 to 301005. This holds below a hundred units each; the hundredth
 * would reach the next trader's range. With twelve units an account starts with 84 items.
 */
function trader(number: number, { unitsEach }: DayPlan): SteamAccount {
  const id = (item: number) => String(number * 100_000 + item);
  const items: SteamItem[] = [];
  for (let item = 0; item < DOZEN; item += 1) items.push(steamItem(id(item), 7));
  for (let unit = 0; unit < unitsEach; unit += 1) {
    const casketId = id(1000 * (unit + 1));
    items.push(steamItem(casketId, STORAGE_UNIT));
    for (let item = 1; item <= 5; item += 1) {
      items.push(steamItem(id(1000 * (unit + 1) + item), 7, { casketId }));
    }
  }
  return steamAccount(`trader${number}`, number, { items });
}
