import crypto from 'node:crypto';
import { syncBuiltinESMExports } from 'node:module';
import { filesTelling } from '#sandbox/desk/leaks.ts';
import { Dice } from '#sandbox/dice.ts';
import { EngineRig } from '#sandbox/engine-rig.ts';
import { secretsOf } from '#sandbox/secrets.ts';
import { type SteamAccount, steamAccount } from '#sandbox/steam/accounts.ts';
import { rifle, STORAGE_UNIT, type SteamItem, steamItem } from '#sandbox/steam/items.ts';
import type { SteamLanguage } from '#sandbox/steam/languages.ts';
import type { WebFault } from '#sandbox/web/simulated-web.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';
import { errorText, isUnwritable } from '#shared/errors.ts';
import type { Move, Table } from './area.ts';
import { AREAS, type AreaName } from './areas.ts';
import { judgeRecord } from './judge.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const LOOK_EVERY_MS = 30 * MINUTE_MS;
const LONGEST_REST_MS = 24 * HOUR_MS;
const TELLS = 20;
/** How often people do what in the weeks before the desk first sees their accounts. */
const WITHOUT_DESK: Record<string, number> = {
  changeInBrowser: 8,
  sale: 3,
  saleTakenBack: 1,
  buyOrderElsewhere: 2,
  sellerFills: 2,
  listByHand: 8,
  sellByHand: 4,
  orderByHand: 2,
  fillOnCsfloat: 1,
  hideStall: 1,
  'a stranger offers': 2,
  'a stranger asks for items': 1,
  'the owner changes an item': 8,
};
const DEEDS_A_WEEK = 20;
const DEED_MS = 5000;
const WEEK_HOURS = 7 * 24;

/** What people type, and the first of thousands of cookies, which the same code handles. */
const SECRETS_SOUGHT = 200;

const FAULTS_OF_READS: WebFault[] = ['lost', 'limited', 'down', 'old', 'cut'];
const FAULTS_OF_CHANGES: WebFault[] = [
  'lost',
  'limited',
  'down',
  'silent',
  'late',
  'slow',
  'overdue',
  'cut',
  'garbled',
];
/** Errors that nobody throws on purpose. */
const CRASHES = new Set(['TypeError', 'RangeError', 'ReferenceError', 'SqliteError', 'ZodError']);

interface SoakPlan {
  areas: readonly AreaName[];
  accounts: number;
  moves: number;
  hours: number;
  kills: number;
  seed: number;
  /** For so many weeks before the desk first sees them, the accounts are traded with by hand. */
  pastWeeks?: number;
  /** What Steam speaks to the traders, in turn. English if absent. */
  languages?: readonly SteamLanguage[];
}

interface SoakReport {
  /** What went wrong and should not have. */
  faults: string[];
  /** How often each move was played, and each refusal heard. */
  played: Record<string, number>;
  refused: Record<string, number>;
  /** How many actions ended in each way: "CREATE_SELL_LISTING DONE". */
  actions: Record<string, number>;
  /** The faults that the venues and the line made. */
  misfortunes: number;
  kills: number;
  /** How long after the last of them all work had ended. */
  hoursToRest: number;
}

/**
 * Lives through days on which traders are busy, venues fail, lines drop and the engine dies. It tells
 * now and then how far it has come, and at once what went wrong.
 */
export async function soak(
  plan: SoakPlan,
  tell: (progress: string) => void = () => {},
): Promise<SoakReport> {
  const random = new Dice(plan.seed).random;
  const giveBack = takeOverChance(new Dice(plan.seed + 1).random);
  const rig = new EngineRig(
    Array.from({ length: plan.accounts }, (_, index) => {
      const language = plan.languages?.[index % plan.languages.length];
      return { ...trader(index + 1), ...(language && { language }) };
    }),
  );
  try {
    return await new Soak(plan, rig, random, tell).run();
  } finally {
    rig.close();
    giveBack();
  }
}

/** The engine's jitter, and the ids that decide who is first, must be the same in every run too. */
export function takeOverChance(random: () => number): () => void {
  const real = { random: Math.random, randomUUID: crypto.randomUUID };
  const use = (chance: typeof real) => {
    Math.random = chance.random;
    crypto.randomUUID = chance.randomUUID;
    syncBuiltinESMExports();
  };
  const hex = (length: number) =>
    Array.from({ length }, () => Math.floor(random() * 16).toString(16)).join('');
  use({ random, randomUUID: () => `${hex(8)}-${hex(4)}-4${hex(3)}-8${hex(3)}-${hex(12)}` });
  return () => use(real);
}

class Soak {
  private readonly report: SoakReport = {
    faults: [],
    played: {},
    refused: {},
    actions: {},
    misfortunes: 0,
    kills: 0,
    hoursToRest: 0,
  };
  private readonly table: Table;
  private readonly areas;
  private serial = 0;

  constructor(
    private readonly plan: SoakPlan,
    private readonly rig: EngineRig,
    private readonly random: () => number,
    private readonly tell: (progress: string) => void,
  ) {
    const asked: RuntimeCommand[] = [];
    this.table = {
      rig,
      random,
      pick: (choices) => choices[Math.floor(random() * choices.length)],
      commandId: () => `00000000-0000-4000-8000-${String(++this.serial).padStart(12, '0')}`,
      asked,
      ask: (command) => {
        asked.push(command);
        void rig.send(command).catch((error) => this.hear(command.type, error));
      },
      note: (sentence) => tell(`${rig.clock.text()} ${sentence}`),
      fault: (sentence) => {
        this.report.faults.push(`${rig.clock.text()} ${sentence}`);
        tell(`Wrong: ${sentence}`);
      },
    };
    this.areas = plan.areas.map((name) => AREAS[name](this.table));
  }

  async run(): Promise<SoakReport> {
    const { rig, report } = this;
    const secrets = secretsOf(rig.world);
    await this.liveWithoutDesk();
    for (const area of this.areas) area.begin?.();
    await rig.connect();
    await this.lookAtEverything();
    await this.trade();
    report.faults.push(...(await this.comeToRest()));
    const telling = filesTelling(rig.folder, secrets().slice(0, SECRETS_SOUGHT));
    report.faults.push(...telling.map((file) => `${file} holds a secret in the clear`));
    const ends = rig.database.raw.prepare(
      `SELECT kind || ' ' || state, COUNT(*) FROM action GROUP BY 1 ORDER BY 1`,
    );
    report.actions = Object.fromEntries(ends.raw().all() as [string, number][]);
    return report;
  }

  private async liveWithoutDesk(): Promise<void> {
    const { clock } = this.rig;
    const { pastWeeks = 0, accounts } = this.plan;
    const deck = this.deck((name) => WITHOUT_DESK[name] ?? 0);
    const deeds = pastWeeks * DEEDS_A_WEEK * accounts;
    for (let done = 0; done < deeds; done += 1) {
      // An engine that has no account to look after need not live through the hours between.
      clock.shift(this.pauseMs((pastWeeks * WEEK_HOURS) / deeds));
      this.play(deck);
      await clock.forward(DEED_MS);
    }
  }

  private async trade(): Promise<void> {
    const { plan, rig, random, table, report } = this;
    const deck = this.deck((_, { weight }) => weight);
    rig.world.web.misfortune = ({ method }) => {
      const isRead = method === 'GET';
      if (random() >= (isRead ? 0.04 : 0.2)) return undefined;
      report.misfortunes += 1;
      return table.pick(isRead ? FAULTS_OF_READS : FAULTS_OF_CHANGES);
    };
    for (let played = 1; played <= plan.moves; played += 1) {
      const account = this.play(deck);
      if (random() < 0.05) this.troubleTheLine(account);
      if (random() < 0.1) this.connectLeftAlone();
      if (report.kills < Math.floor((played * plan.kills) / plan.moves)) {
        // In the middle of what was just asked for.
        await rig.clock.forward(random() ** 2 * 5000);
        report.kills += 1;
        rig.restart();
        for (const accountId of rig.accountIds) table.ask({ type: 'session.connect', accountId });
      }
      await rig.clock.forward(this.pauseMs(plan.hours / plan.moves));
      if (played % Math.ceil(plan.moves / TELLS) === 0) {
        this.tell(`${played} moves, ${report.misfortunes} faults, ${report.kills} kills`);
      }
    }
  }

  private deck(timesOf: (name: string, move: Move) => number): [string, Move][] {
    return this.areas
      .flatMap(({ moves }) => Object.entries(moves))
      .flatMap((move) => Array.from({ length: timesOf(...move) }, () => move));
  }

  private play(deck: readonly [string, Move][]): SteamAccount {
    const { rig, table, report } = this;
    const account = table.pick(rig.world.state.accounts);
    const [name, move] = table.pick(deck) ?? [];
    if (!account || !name || !move) throw new Error('A soak needs an account and a move.');
    count(report.played, name);
    move.play(account);
    return account;
  }

  /** Mostly moves are close upon one another, and now and then a long pause comes. */
  private pauseMs(usualHours: number): number {
    return this.random() ** 3 * 4 * usualHours * HOUR_MS;
  }

  /** The desk brings back only an account that has been connected since its start. */
  private connectLeftAlone(): void {
    const { accountIds, services } = this.rig;
    for (const accountId of accountIds) {
      if (!services.sessions.supervises(accountId))
        this.table.ask({ type: 'session.connect', accountId });
    }
  }

  private troubleTheLine({ accountName }: SteamAccount): void {
    const { steam } = this.rig.world;
    this.report.misfortunes += 1;
    if (this.random() < 0.5) steam.dropLine(accountName);
    else steam.dropCoordinator(accountName);
  }

  /** Once the venues answer and somebody looks, everything that waits is decided. */
  private async comeToRest(): Promise<string[]> {
    const { rig, areas, report } = this;
    rig.world.web.calmDown();
    rig.world.steam.behaviour.calmDown();
    const calmSinceMs = rig.clock.now().getTime();
    for (;;) {
      for (const area of areas) area.windDown?.();
      this.connectLeftAlone();
      await rig.clock.forward(LOOK_EVERY_MS);
      await this.lookAtEverything();
      const faults = [
        ...judgeRecord(rig.database, rig.accountIds),
        ...areas.flatMap((area) => area.judge()),
      ];
      const restedMs = rig.clock.now().getTime() - calmSinceMs;
      report.hoursToRest = restedMs / HOUR_MS;
      if (faults.length === 0 || restedMs + LOOK_EVERY_MS > LONGEST_REST_MS) return faults;
    }
  }

  private async lookAtEverything(): Promise<void> {
    const { rig } = this;
    await rig.during(rig.send({ type: 'refresh.now', accountIds: rig.accountIds }), HOUR_MS);
  }

  private hear(type: string, error: Error): void {
    const isCrash = CRASHES.has(error.name) && !isUnwritable(error);
    if (isCrash) this.table.fault(`${type} broke: ${error.stack}`);
    else
      count(
        this.report.refused,
        `${type}: ${errorText(error).replace(/[\da-f-]*\d[\da-f-]*/g, '#')}`,
      );
  }
}

function count(counts: Record<string, number>, name: string): void {
  counts[name] = (counts[name] ?? 0) + 1;
}

/** A dozen loose items, and two storage units with five each. An area adds what else it needs. */
function trader(number: number): SteamAccount {
  const id = (item: number) => String(number * 100_000 + item);
  const items: SteamItem[] = Array.from({ length: 12 }, (_, item) => rifle(id(item)));
  for (const unit of [1000, 2000]) {
    const casketId = id(unit);
    items.push(steamItem(casketId, STORAGE_UNIT, { customName: `Unit ${unit}` }));
    for (let item = 1; item <= 5; item += 1) items.push(rifle(id(unit + item), casketId));
  }
  return steamAccount(`trader${number}`, number, { items });
}
