import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { csfloatKeyOf } from '#sandbox/csfloat/state.ts';
import { Dice } from '#sandbox/dice.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import { steamItem } from '#sandbox/steam/items.ts';
import { MARKET_CHANGES } from '#sandbox/steam/sites.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { STEAM_API_HOST, STEAM_MARKET_HOST } from '#shared/hosts.ts';
import { percentile, print } from './figures.ts';
import {
  idOf,
  limitAddress,
  membersOf,
  type Piece,
  sellers,
  steamPresses,
  unitOf,
} from './sellers.ts';

// How soon a desk with many accounts behind one address knows and does what its trader waits for, and how
// often Steam shuts that address out, which should never be. The arguments are lists: plays, accounts, what
// each has for sale, and the requests a minute above which Steam does so.

const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;
const HOUR_MS = 60 * MINUTE_MS;
const NIGHT_MS = 8 * HOUR_MS;
const LONGEST_MS = 3 * HOUR_MS;
/** Until an account has signed in and entered the game. */
const SIGN_IN_MS = 2 * SECOND_MS;
const CASE = 7;
const BULK = 600;
/** On each account, beside what is for sale and the bulk. No evening has more presses. */
const SPARE = 150;

interface Desk {
  rig: EngineRig;
  accountIds: string[];
  /** The account in view. */
  shown: string;
  forSale: number;
}

/** How long something took, and should take at most. */
type Figure = [what: string, ms: number, mostMs?: number];

/** Each begins in the morning, with the desk closed since last night. */
const plays: Record<string, (desk: Desk) => Promise<Figure[]>> = {
  start(desk) {
    connect(desk);
    return looks(desk);
  },
  async restart(desk) {
    connect(desk);
    await desk.rig.clock.forward(MINUTE_MS);
    desk.rig.restart();
    connect(desk);
    return looks(desk);
  },
  async 'wake up'(desk) {
    connect(desk);
    await desk.rig.clock.forward(20 * MINUTE_MS);
    await desk.rig.closeLid(NIGHT_MS);
    void desk.rig.send({ type: 'refresh.resume' });
    return looks(desk);
  },
  'drops listed': (desk) =>
    drops(desk, 18 * SECOND_MS, (pieces, commandId) => {
      const members = membersOf(desk.rig, pieces, { priceReceiveCents: 700 });
      return desk.rig.send({ type: 'command.submit', commandId, kind: 'LIST', members });
    }),
  'drops sent': (desk) =>
    drops(desk, 21 * SECOND_MS, async (pieces, commandId) => {
      const [destinationAccountId = '', ...accountIds] = desk.accountIds;
      await desk.rig.send({ type: 'transfer.refresh', destinationAccountId, accountIds });
      const others = pieces.filter(({ accountId }) => accountId !== destinationAccountId);
      const members = membersOf(desk.rig, others, {});
      return desk.rig.send({ type: 'transfer.submit', commandId, destinationAccountId, members });
    }),
  'drops stored': (desk) =>
    drops(desk, SECOND_MS / 2, (pieces, commandId) => {
      const members = pieces.flatMap((piece) => {
        const destinationCasketId = unitOf(desk.accountIds.indexOf(piece.accountId));
        return membersOf(desk.rig, [piece], { destinationCasketId });
      });
      return desk.rig.send({ type: 'command.submit', commandId, kind: 'STORE', members });
    }),
  presses: (desk) => evening(desk, 0),
  'presses by a bulk': (desk) => evening(desk, BULK),
  'CSFloat sales': sales,
};

/** As the window does it: the account in view first, and then one after another. */
async function connect({ rig, accountIds, shown }: Desk): Promise<void> {
  void rig.send({ type: 'refresh.scope', accountIds: [shown] });
  for (const accountId of new Set([shown, ...accountIds])) {
    await rig.send({ type: 'session.connect', accountId });
    await rig.clock.sleep(SIGN_IN_MS);
  }
}

/** Infinity where it does not come to hold within hours. */
async function timeUntil({ rig: { clock } }: Desk, holds: () => unknown): Promise<number> {
  const startMs = clock.now().getTime();
  for (let passedMs = 0; passedMs < LONGEST_MS; passedMs = clock.now().getTime() - startMs) {
    if (holds()) return passedMs;
    await clock.sleep(SECOND_MS / 2);
  }
  return Number.POSITIVE_INFINITY;
}

/** Infinity also where the desk declines. */
async function timeOf(desk: Desk, sent: Promise<unknown>, isDone: () => unknown): Promise<number> {
  let declined: Error | undefined;
  sent.catch((error) => {
    declined = error;
  });
  const ms = await timeUntil(desk, () => declined || isDone());
  if (declined === undefined) return ms;
  console.log(`The desk declines: ${declined.message}`);
  return Number.POSITIVE_INFINITY;
}

const pressed = (desk: Desk, command: RuntimeCommand, isAtSteam: () => unknown) =>
  timeOf(desk, desk.rig.send(command), isAtSteam);

const isForSale = ({ rig }: Desk, { accountId, assetId }: Piece) =>
  rig.world.market.listings(accountId).some((listing) => listing.assetId === assetId);

const SURFACES = [
  'steam-market',
  'steam-wallet',
  'steam-trade-offers',
  'steam-market-history',
  'steam-trade-history',
];

/** Until what the pages show of Steam has been read anew. */
function timeUntilRead(desk: Desk, accountIds: string[], surfaces = SURFACES): Promise<number> {
  const { rig } = desk;
  const since = rig.recorded();
  const unread = accountIds.flatMap((accountId) =>
    surfaces.map((surface) => () => {
      const read = rig.database.latestCompleteObservation(accountId, surface);
      return read === undefined || read.started_at < since;
    }),
  );
  return timeUntil(desk, () => {
    while (unread.length > 0 && unread.at(-1)?.() === false) unread.pop();
    return unread.length === 0;
  });
}

async function looks(desk: Desk): Promise<Figure[]> {
  const { rig, accountIds, shown, forSale } = desk;
  const [shownMs, listingsMs, allMs, listedMs] = await rig.during(
    Promise.all([
      timeUntilRead(desk, [shown]),
      timeUntilRead(desk, accountIds, ['steam-market']),
      timeUntilRead(desk, accountIds),
      rig.clock.sleep(20 * SECOND_MS).then(() => {
        const piece = { accountId: shown, assetId: idOf(accountIds.indexOf(shown), forSale) };
        const command = steamPresses.list(rig, [piece]);
        return pressed(desk, command, () => isForSale(desk, piece));
      }),
    ]),
    2 * LONGEST_MS,
  );
  return [
    ['account in view known', shownMs, 20 * SECOND_MS],
    ['what all have for sale', listingsMs, accountIds.length * 12 * SECOND_MS],
    ['all known', allMs],
    ['an item listed after 20 s at Steam', listedMs, 5 * SECOND_MS],
  ];
}

/** Each account had two weekly drops over night. Soon one press is for all, and the phone confirms. */
async function drops(
  desk: Desk,
  mostMsEach: number,
  press: (pieces: Piece[], commandId: string) => Promise<unknown>,
): Promise<Figure[]> {
  const { rig, accountIds } = desk;
  const { market, steam, trades } = rig.world;
  const pieces = accountIds.flatMap((accountId, index) =>
    [500_000, 500_001].map((nth) => ({ accountId, assetId: idOf(index, nth) })),
  );
  for (const { accountId, assetId } of pieces) {
    steam.account(accountId).items.push(steamItem(assetId, CASE));
    market.account(accountId).confirms.listings = true;
  }
  connect(desk);
  await rig.clock.forward(90 * SECOND_MS);
  // Of more accounts the last ones are only then connected.
  await rig.until(() => pieces.every(({ assetId }) => rig.localIdOf(assetId)));

  let isDone = false;
  const confirm = async () => {
    while (!isDone) {
      await rig.clock.sleep(10 * SECOND_MS);
      for (const accountId of accountIds) {
        market.confirm(accountId);
        for (const { id } of trades.confirmations(accountId)) trades.confirm(id);
      }
    }
  };
  void confirm();
  const commandId = randomUUID();
  const steps = rig.database.raw
    .prepare<[string], string>('SELECT state FROM work_step WHERE command_id = ?')
    .pluck();
  const areDone = () => {
    const states = steps.all(commandId);
    return states.length > 0 && states.every((state) => state === 'DONE');
  };
  const ms = await rig.during(timeOf(desk, press(pieces, commandId), areDone), 2 * LONGEST_MS);
  isDone = true;
  return [['done', ms, accountIds.length * mostMsEach]];
}

/** For ten minutes one press follows another, for anything and on any account. */
async function evening(desk: Desk, bulk: number): Promise<Figure[]> {
  const { rig, accountIds, forSale } = desk;
  const { market } = rig.world;
  if (forSale < SPARE) throw new Error(`Presses need ${SPARE} items for sale on each account.`);
  connect(desk);
  await rig.clock.forward(20 * MINUTE_MS);
  if (bulk > 0) {
    const pieces = Array.from({ length: bulk }, (_, nth) => {
      const index = nth % accountIds.length;
      const assetId = idOf(index, forSale + SPARE + Math.floor(nth / accountIds.length));
      return { accountId: accountIds[index] ?? '', assetId };
    });
    await rig.ask(steamPresses.list(rig, pieces as [Piece]));
    await rig.clock.forward(30 * SECOND_MS);
  }
  const dice = new Dice(1);
  const waits: Record<keyof typeof steamPresses, Promise<number>[]> = {
    list: [],
    'take off': [],
    'new price': [],
    'buy order': [],
  };
  const endMs = rig.clock.now().getTime() + 10 * MINUTE_MS;
  for (let nth = 0; rig.clock.now().getTime() < endMs; nth += 1) {
    const index = dice.below(accountIds.length);
    const kind = dice.pick(Object.keys(waits) as (keyof typeof waits)[]);
    const accountId = accountIds[index] ?? '';
    const piece = { accountId, assetId: idOf(index, kind === 'list' ? forSale + nth : nth) };
    const isAtSteam = {
      list: () => isForSale(desk, piece),
      'take off': () => !isForSale(desk, piece),
      'new price': () =>
        market
          .listings(accountId)
          .some(({ assetId, priceCents }) => assetId === piece.assetId && priceCents === 700),
      'buy order': () =>
        market.buyOrders(accountId).some(({ hashName }) => hashName === `Item ${piece.assetId}`),
    };
    waits[kind].push(pressed(desk, steamPresses[kind](rig, [piece]), isAtSteam[kind]));
    await rig.clock.forward((2 + 8 * dice.random()) * SECOND_MS);
  }
  const figures: Figure[] = [];
  const all: number[] = [];
  for (const [kind, some] of Object.entries(waits)) {
    const times = await rig.during(Promise.all(some), 2 * LONGEST_MS);
    all.push(...times);
    figures.push([kind, percentile(times, 0.5)]);
  }
  return [
    ['at Steam', percentile(all, 0.5), 3 * SECOND_MS],
    ...figures,
    ['the slowest', percentile(all, 1), bulk > 0 ? 35 * SECOND_MS : undefined],
  ];
}

/** Buyers came over night, and their sales are accepted while the desk still reads. */
async function sales(desk: Desk): Promise<Figure[]> {
  const { rig, accountIds } = desk;
  connect(desk);
  await rig.clock.forward(accountIds.length * SIGN_IN_MS);
  const waits: Promise<number>[] = [];
  for (const accountId of accountIds) {
    for (const sale of rig.world.csfloat.account(accountId).trades) {
      const command = { type: 'csfloat.deliver', accountId, tradeId: sale.id } as const;
      const isAccepted = () => sale.state !== 'queued';
      waits.push(pressed(desk, { ...command, commandId: randomUUID() }, isAccepted));
      await rig.clock.forward(20 * SECOND_MS);
    }
  }
  const times = await rig.during(Promise.all(waits), 2 * LONGEST_MS);
  return [['the slowest accepted', percentile(times, 1), 10 * SECOND_MS]];
}

/** A desk that has seen it all, and is closed for the night. */
async function openDesk(name: string, accounts: number, forSale: number): Promise<Desk> {
  const rig = sellers(accounts, { forSale, others: SPARE + Math.ceil(BULK / accounts) });
  const { accountIds } = rig;
  const desk = { rig, accountIds, shown: accountIds.at(-1) ?? '', forSale };
  const { csfloat, market } = rig.world;
  for (const accountId of accountIds) {
    const account = market.account(accountId);
    account.confirms.lowerPrices = null;
    // What Steam itself puts off for a minute says nothing about the desk.
    account.isGoodDay = true;
  }
  await rig.connect();
  if (name === 'CSFloat sales') {
    for (const [index, accountId] of accountIds.slice(0, 5).entries()) {
      const apiKey = csfloatKeyOf(accountId);
      const { id } = csfloat.list(accountId, idOf(index, forSale), 500);
      csfloat.buyerBuys(accountId, id);
      await rig.ask({ type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
    }
  }
  await rig.during(timeUntilRead(desk, accountIds), LONGEST_MS);
  await rig.clock.forward(5 * MINUTE_MS);
  rig.restart();
  rig.clock.shift(NIGHT_MS);
  return desk;
}

/** The most that came within any minute. */
function busiestMinute(timesMs: number[]): number {
  let from = 0;
  return timesMs.reduce((most, atMs, index) => {
    while ((timesMs[from] ?? atMs) <= atMs - MINUTE_MS) from += 1;
    return Math.max(most, index + 1 - from);
  }, 0);
}

function inWords(ms: number): string {
  if (ms === Number.POSITIVE_INFINITY) return 'never';
  return ms < 2 * MINUTE_MS
    ? `${Math.round(ms / SECOND_MS)} s`
    : `${(ms / MINUTE_MS).toFixed(1)} min`;
}

async function play(name: string, accounts: number, forSale: number, limit: number) {
  const begin = plays[name];
  if (!begin) throw new Error(`There is no play "${name}", only ${Object.keys(plays).join(', ')}.`);
  const desk = await openDesk(name, accounts, forSale);
  const { rig } = desk;
  const { steamSites, web } = rig.world;
  // Which kinds of change Steam counts apart is not what this is about.
  steamSites.limit(MARKET_CHANGES, Number.POSITIVE_INFINITY);
  const timesShutOut = limitAddress(rig, limit);
  const heard = web.watch();
  const figures = await begin(desk);
  const requests = heard.filter(({ url: { host } }) =>
    [STEAM_MARKET_HOST, STEAM_API_HOST].includes(host),
  );
  print(
    [
      name.padEnd(18),
      `${accounts} × ${forSale}`.padEnd(9),
      `${limit} a minute`,
      `shut out ${timesShutOut()} times`,
      `${busiestMinute(requests.map(({ atMs }) => atMs))} in the busiest minute`,
      ...figures.map(([what, ms]) => `${what}: ${inWords(ms)}`),
    ].join('  '),
    timesShutOut() > 0 && 'never be shut out',
    ...figures.map(
      ([what, ms, mostMs = ms]) => ms > mostMs && `have "${what}" within ${inWords(mostMs)}`,
    ),
  );
  rig.close();
}

const [names = Object.keys(plays).join(), sizes = '10,20,32', stocks = '300', limits = '60'] =
  process.argv.slice(2);

if (sizes.includes(',')) {
  // One after another they would take a quarter of an hour.
  const runs = sizes.split(',').map((size) => {
    const args = [process.argv[1] ?? '', names, size, stocks, limits];
    return once(spawn(process.execPath, args, { stdio: 'inherit' }), 'exit');
  });
  process.exit(Math.max(...(await Promise.all(runs)).map(([code]) => code ?? 1)));
}
for (const limit of limits.split(',').map(Number)) {
  for (const name of names.split(',')) {
    for (const forSale of stocks.split(',').map(Number)) {
      await play(name, Number(sizes), forSale, limit);
    }
  }
}
process.exit(0);
