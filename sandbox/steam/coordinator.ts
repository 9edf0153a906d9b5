import { EventEmitter } from 'node:events';
import type {
  CoordinatorClient,
  CoordinatorClientEvents,
  CoordinatorItem,
} from '#engine/steam/libraries/coordinator-client.ts';
import type { SteamAccount } from './accounts.ts';
import {
  containedIn,
  type GameSession,
  NOTICE,
  retrieveItem,
  showContents,
  storeItem,
} from './game.ts';
import { asCoordinatorItem, STORAGE_UNIT, type SteamItem } from './items.ts';
import type { SimulatedSteamClient } from './steam-client.ts';
import type { SteamWorld } from './world.ts';

const CS2 = 730;
const NO_SESSION = 2;
const FIRST_GREETING_MS = 500;
const LONGEST_GREETING_MS = 60_000;
const LOAD_MS = 30_000;

/** The game coordinator's client over the simulated Steam, with the habits of the real one. */
export class SimulatedCoordinator
  extends EventEmitter<CoordinatorClientEvents>
  implements CoordinatorClient, GameSession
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
    const { account } = this;
    if (account && this.haveGCSession) void storeItem(this.world, account, casketId, itemId);
  }

  removeFromCasket(casketId: string, itemId: string): void {
    const { account } = this;
    if (account && this.haveGCSession) void retrieveItem(this.world, account, casketId, itemId);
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
    if (this.haveGCSession) void showContents(this.world, this, casketId);
  }

  hearOfGain(item: SteamItem): void {
    const { account } = this;
    if (this.haveGCSession && account) this.acquire(account, item);
  }

  hearOfLoss(itemId: string): void {
    const { inventory } = this;
    if (!this.haveGCSession || !inventory) return;
    const index = inventory.findIndex(({ id }) => id === itemId);
    const [known] = index < 0 ? [] : inventory.splice(index, 1);
    this.emit('itemRemoved', known ?? null);
  }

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
