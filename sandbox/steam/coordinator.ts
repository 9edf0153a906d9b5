import { EventEmitter } from 'node:events';
import { Reader } from 'protobufjs/minimal.js';
import type {
  CoordinatorClient,
  CoordinatorClientEvents,
  CoordinatorItem,
} from '#engine/steam/libraries/coordinator-client.ts';
import type { SteamAccount } from './accounts.ts';
import { asCoordinatorItem, STORAGE_UNIT, type SteamItem } from './items.ts';
import type { SimulatedSteamClient } from './steam-client.ts';
import type { CoordinatorRequest, SteamWorld } from './world.ts';

const CS2 = 730;
const NO_SESSION = 2;
const FIRST_GREETING_MS = 500;
const LONGEST_GREETING_MS = 60_000;
const LOAD_MS = 30_000;
const IN_STEP_AFTER_MS = 6000;
const UNIT_HOLDS = 1000;
const INVENTORY_HOLDS = 1000;

/** What the game says about an item or a storage unit. */
const NOTICE = {
  named: 1006,
  unitFull: 1011,
  unitContents: 1012,
  stored: 1013,
  retrieved: 1014,
  inventoryFull: 1015,
};

/** The game coordinator's client over the simulated Steam, with the habits of the real one. */
export class SimulatedCoordinator
  extends EventEmitter<CoordinatorClientEvents>
  implements CoordinatorClient
{
  haveGCSession = false;
  inventory?: CoordinatorItem[];
  private playing = false;
  private greeting = false;

  constructor(
    private readonly world: SteamWorld,
    private readonly steam: SimulatedSteamClient,
  ) {
    super();
    this.setMaxListeners(0);
    this.on('error', () => {});
    const games: EventEmitter = steam;
    games.on('appLaunched', (appId: number) => {
      if (appId !== CS2 || this.playing) return;
      this.playing = true;
      if (!this.haveGCSession) this.greet();
    });
    games.on('appQuit', (appId: number) => {
      if (appId === CS2) this.leave(false);
    });
    steam.on('disconnected', () => this.leave(true));
    steam.on('error', () => this.leave(true));
  }

  get account(): SteamAccount | undefined {
    return this.steam.account;
  }

  private leave(tells: boolean): void {
    if (this.haveGCSession && tells) this.emit('disconnectedFromGC', NO_SESSION);
    this.playing = false;
    this.haveGCSession = false;
  }

  /** The real client says hello until it is welcome, ever more seldom. */
  private async greet(): Promise<void> {
    if (!this.playing || this.greeting) return;
    this.greeting = true;
    await this.world.clock.sleep(FIRST_GREETING_MS);
    for (let pauseMs = 2000; this.playing && !this.haveGCSession; pauseMs *= 2) {
      this.sayHello();
      await this.world.clock.sleep(Math.min(pauseMs, LONGEST_GREETING_MS));
    }
    this.greeting = false;
  }

  private async sayHello(): Promise<void> {
    const answered = await this.world.behaviour.perform('coordinator-greeting');
    const { account } = this;
    if (!answered || !account || !this.playing || this.haveGCSession) return;
    // Who plays elsewhere holds the account's only session.
    if (account.playingElsewhere !== null) return;
    this.inventory = this.world.behaviour.sendsInventory
      ? account.items
          .filter((item) => item.casketId === null)
          .map((item) => this.show(account, item))
      : undefined;
    this.haveGCSession = true;
    this.emit('connectedToGC');
  }

  drop(): void {
    if (!this.haveGCSession) return;
    this.emit('disconnectedFromGC', NO_SESSION);
    this.haveGCSession = false;
    this.greet();
  }

  /** The game refuses for good, and the real client falls silent after that. */
  refuse(message: string, code: number): void {
    this.greeting = true;
    this.playing = false;
    this.haveGCSession = false;
    this.emit('error', Object.assign(new Error(`Logon Fatal Error: ${message}`), { code }));
  }

  addToCasket(casketId: string, itemId: string): void {
    this.act('store-item', (account) => {
      const unit = account.items.find(({ id }) => id === casketId && id !== itemId);
      const item = account.items.find(({ id, casketId }) => id === itemId && casketId === null);
      if (!unit || !item) return;
      if (containedIn(account, casketId) >= UNIT_HOLDS) return [NOTICE.unitFull, casketId];
      item.casketId = casketId;
      return [NOTICE.stored, casketId, item];
    });
  }

  removeFromCasket(casketId: string, itemId: string): void {
    this.act('retrieve-item', (account) => {
      const item = account.items.find((one) => one.id === itemId && one.casketId === casketId);
      if (!item) return;
      const held = account.items.filter((one) => one.casketId === null).length;
      if (held >= INVENTORY_HOLDS) return [NOTICE.inventoryFull, casketId];
      item.casketId = null;
      return [NOTICE.retrieved, casketId, item];
    });
  }

  /** Does a move and tells every client of the account. */
  private async act(
    operation: 'store-item' | 'retrieve-item',
    move: (
      account: SteamAccount,
    ) => [notice: number, casketId: string, item?: SteamItem] | undefined,
  ): Promise<void> {
    const { account } = this;
    if (!account || !this.haveGCSession) return;
    let done: ReturnType<typeof move>;
    const told = await this.world.behaviour.perform(operation, () => {
      done = move(account);
    });
    if (!done) return;
    // What the account owns is kept in step in any case, though maybe after the asker gave up.
    if (!told) await this.world.clock.sleep(IN_STEP_AFTER_MS);
    const [notice, casketId, item] = done;
    for (const coordinator of this.world.coordinatorsOf(account)) {
      if (item?.casketId === null) coordinator.hearOfGain(item);
      else if (item) coordinator.hearOfLoss(item.id);
      coordinator.hearOfChange(casketId);
      if (told) coordinator.notify([casketId], notice);
    }
  }

  getCasketContents(
    casketId: string,
    answer: (error: Error | null, items?: CoordinatorItem[]) => void,
  ): void {
    const loaded = () => this.inventory?.filter((item) => item.casket_id === casketId) ?? [];
    const unit = this.inventory?.find((item) => item.id === casketId);
    if (!unit) {
      answer(new Error(`No casket matching ID ${casketId} was found`));
      return;
    }
    if (loaded().length === (unit.casket_contained_item_count ?? 0)) {
      answer(null, loaded());
      return;
    }

    let answered = false;
    const hear = ([id]: string[], notice: number) => {
      if (id !== casketId || notice !== NOTICE.unitContents) return;
      answered = true;
      this.off('itemCustomizationNotification', hear);
      answer(null, loaded());
    };
    this.on('itemCustomizationNotification', hear);
    this.world.clock.sleep(LOAD_MS).then(() => {
      if (!answered) answer(new Error('Loading casket contents timed out'));
    });
    this.load(casketId);
  }

  private async load(casketId: string): Promise<void> {
    const { account } = this;
    if (!account || !this.haveGCSession) return;
    if (!(await this.world.behaviour.perform('load-contents')) || !this.haveGCSession) return;
    const known = new Set(this.inventory?.map(({ id }) => id));
    for (const item of account.items) {
      if (item.casketId === casketId && !known.has(item.id)) this.acquire(account, item);
    }
    this.notify([casketId], NOTICE.unitContents);
  }

  /** The account has the item from now on, or has it back from a storage unit. */
  hearOfGain(item: SteamItem): void {
    const { account } = this;
    if (this.haveGCSession && account) this.acquire(account, item);
  }

  /** The item has left the account, or lies in a storage unit now. */
  hearOfLoss(itemId: string): void {
    const { inventory } = this;
    if (!this.haveGCSession || !inventory) return;
    const index = inventory.findIndex(({ id }) => id === itemId);
    const [known] = index < 0 ? [] : inventory.splice(index, 1);
    this.emit('itemRemoved', known ?? null);
  }

  /** An item the client knows has other attributes now. */
  hearOfChange(itemId: string): void {
    const { account, inventory } = this;
    const item = account?.items.find(({ id }) => id === itemId);
    const index = inventory?.findIndex(({ id }) => id === itemId) ?? -1;
    const before = inventory?.[index];
    if (!this.haveGCSession || !account || !item || !inventory || !before) return;
    const shown = this.show(account, item);
    inventory[index] = shown;
    this.emit('itemChanged', before, shown);
  }

  notify(itemIds: string[], notice: number): void {
    if (this.haveGCSession) this.emit('itemCustomizationNotification', itemIds, notice);
  }

  /** The real client adds the item without looking whether it knows it already. */
  private acquire(account: SteamAccount, item: SteamItem): void {
    const shown = this.show(account, item);
    this.inventory?.push(shown);
    this.emit('itemAcquired', shown);
  }

  private show(account: SteamAccount, item: SteamItem): CoordinatorItem {
    const contained = item.defIndex === STORAGE_UNIT ? containedIn(account, item.id) : 0;
    return asCoordinatorItem(item, contained);
  }
}

/** A storage unit takes any name; everything else would need a name tag. */
export async function takeName(world: SteamWorld, request: CoordinatorRequest): Promise<void> {
  const { account, payload } = request;
  const reader = Reader.create(payload);
  const fields = new Map<number, string>();
  while (reader.pos < reader.len) {
    const tag = reader.uint32();
    const isText = (tag & 7) === 2;
    fields.set(tag >>> 3, isText ? reader.string() : String(reader.uint64()));
  }
  const item = account.items.find(({ id }) => id === fields.get(2));
  if (item?.defIndex !== STORAGE_UNIT || fields.get(1) !== '0') return;
  const told = await world.behaviour.perform('name-item', () => {
    item.customName = fields.get(4) ?? null;
  });
  if (!told) return;
  for (const coordinator of world.coordinatorsOf(account)) {
    coordinator.hearOfChange(item.id);
    coordinator.notify([item.id], NOTICE.named);
  }
}

function containedIn(account: SteamAccount, casketId: string): number {
  return account.items.filter((item) => item.casketId === casketId).length;
}
