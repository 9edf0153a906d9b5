import type { SteamAccount } from './accounts.ts';
import { copyForCommunity } from './community.ts';
import { retrieveItem, storeItem } from './game.ts';
import { float, STORAGE_UNIT, type SteamItem, steamItem, uint32 } from './items.ts';
import { takeReward } from './rewards.ts';
import type { SteamWorld } from './world.ts';

const FIRST_ID = 71_000_000_000;
const STICKERS = [113, 117, 121, 125, 129];
const CS2 = 730;

/** What an account's owner does with the items in the game, while the desk looks on or is out of it. */
export class Owner {
  private readonly account: SteamAccount;

  constructor(
    private readonly world: SteamWorld,
    private readonly accountName: string,
  ) {
    this.account = world.account(accountName);
  }

  /** Starts the game on another computer, or ends it there. */
  play(isPlaying: boolean): void {
    copyForCommunity(this.account);
    this.world.playElsewhere(this.accountName, isPlaying ? CS2 : null);
  }

  /** Opens a case, or anything else that is used up for something new. Answers the new item's id. */
  open(itemId: string): string {
    this.consume(itemId);
    const attributes = { 6: float(282), 7: float(Number(itemId) % 1000), 8: float(0.31) };
    return this.make(steamItem('', 7, { attributes }));
  }

  /** Trades ten items up for one. */
  craft(itemIds: readonly string[]): string {
    const [first = '', ...others] = itemIds;
    for (const itemId of others) this.consume(itemId);
    return this.open(first);
  }

  /** Puts a sticker on an item, which the game makes anew for it. Answers its new id. */
  sticker(itemId: string, kit = 55): string {
    const { attributes } = this.item(itemId);
    const slot = STICKERS.find((index) => !(index in attributes)) ?? 113;
    return this.remake(itemId, { attributes: { ...attributes, [slot]: uint32(kit) } });
  }

  /** Gives an item a name. One that had none is made anew. */
  name(itemId: string, customName: string): string {
    const item = this.item(itemId);
    if (item.customName === null && item.defIndex !== STORAGE_UNIT) {
      return this.remake(itemId, { customName });
    }
    item.customName = customName;
    for (const game of this.world.coordinatorsOf(this.account)) game.tellChange(itemId);
    return itemId;
  }

  store(itemId: string, casketId: string): Promise<void> {
    return storeItem(this.world, this.account, casketId, itemId);
  }

  fetch(itemId: string): Promise<void> {
    const { casketId } = this.item(itemId);
    return retrieveItem(this.world, this.account, casketId ?? '', itemId);
  }

  /** Chooses one of the week's rewards. Answers its id, which it had before. */
  takeReward(): string {
    const { id } = takeReward(this.account);
    for (const game of this.world.coordinatorsOf(this.account)) game.tellChange(id);
    return id;
  }

  /** Buys a storage unit, which has no name yet. */
  buyUnit(): string {
    return this.make(steamItem('', STORAGE_UNIT));
  }

  private consume(itemId: string): void {
    this.world.take(this.accountName, itemId);
  }

  private remake(itemId: string, change: Partial<SteamItem>): string {
    const item = { ...structuredClone(this.item(itemId)), ...change };
    this.consume(itemId);
    return this.make(item);
  }

  /** The Community hears of it only later. */
  private make(item: SteamItem): string {
    const made = { ...item, id: this.nextId() };
    this.account.items.push(made);
    for (const game of this.world.coordinatorsOf(this.account)) game.tellGain(made);
    return made.id;
  }

  private item(itemId: string): SteamItem {
    const item = this.account.items.find(({ id }) => id === itemId);
    if (!item) throw new Error(`${this.accountName} has no item ${itemId}.`);
    return item;
  }

  /** Steam never gives an item the number of another, also not after the world was put away. */
  private nextId(): string {
    const made = (this.account.itemsMade ?? 0) + 1;
    this.account.itemsMade = made;
    return String(FIRST_ID + (Number(this.account.steamId64.slice(-4)) % 1000) * 1_000_000 + made);
  }
}
