/*
 * Acts as an account's owner who changes his inventory while the desk works on the same items.
 * play marks him as playing, runs a deed after each random pause and then leaves, which also
 * reports the change to the world. Each act sorts the inventory as it is at that moment, gathers
 * the deeds that are possible with it and does one of them.
 */
import type { Dice } from '../dice.ts';
import { isProtected, STORAGE_UNIT, type SteamItem } from '../steam/items.ts';
import { marketNameOf } from '../steam/market/names.ts';
import { Owner } from '../steam/owner.ts';
import { isLive } from '../steam/trades/state.ts';
import type { SandboxWorld } from '../world.ts';

const MOST_UNITS = 8;
const CRAFTED_FROM = 10;
/** Which items are weapons, by their numbers. */
const LAST_WEAPON = 64;

/** The owner of an account at his game. He changes by hand also what the desk is working on. */
export class Player {
  private readonly owner: Owner;

  constructor(
    private readonly world: SandboxWorld,
    private readonly accountName: string,
    private readonly dice: Dice,
  ) {
    this.owner = new Owner(world.steam, accountName);
  }

  /** Plays on another computer, and does something every now and then. */
  async play(forMs: number, act: () => unknown = () => this.act()): Promise<void> {
    const { clock } = this.world;
    const endMs = clock.now().getTime() + forMs;
    this.owner.play(true);
    while (clock.now().getTime() < endMs) {
      // A pause is at most a fifth of the whole time and a tenth on average, so a session has
      // about ten deeds. The end is checked before the pause, so the last deed can come up to a
      // fifth late.
      await clock.sleep(this.dice.random() * 0.2 * forMs);
      act();
    }
    this.leave();
  }

  leave(): void {
    this.owner.play(false);
    this.world.web.onChange();
  }

  /** Does one thing with his items. Answers the id of one that he has put elsewhere. */
  act(buysUnits = true): string | undefined {
    const { dice, owner } = this;
    const { items } = this.world.steam.account(this.accountName);
    const nowMs = this.world.clock.now().getTime();
    const units = items.filter(({ defIndex }) => defIndex === STORAGE_UNIT);
    const loose = items.filter(
      (item) =>
        item.defIndex !== STORAGE_UNIT && item.casketId === null && !isProtected(item, nowMs),
    );
    const stored = items.filter(({ casketId }) => casketId !== null);
    const weapons = loose.filter(({ defIndex }) => defIndex <= LAST_WEAPON);
    const cases = loose.filter((item) => marketNameOf(item).endsWith('Case'));
    const [item, weapon, box] = [loose, weapons, cases].map((some) => this.pick(some));
    const unit = dice.pick(units);

    // A deed whose item is missing leaves a value that is no function and is filtered out. The
    // reward needs no item, so one deed is always there. Only a unit that has a name is stored
    // into, and only storing and fetching answer an id.
    const deeds = [
      box && (() => void owner.open(box.id)),
      weapon && (() => void owner.sticker(weapon.id)),
      weapon && (() => void owner.name(weapon.id, dice.pick(['Lucky', 'not for sale', 'rent']))),
      unit && (() => void owner.name(unit.id, `Box ${dice.below(100)}`)),
      () => void owner.takeReward(),
      item &&
        unit?.customName &&
        (() => {
          void owner.store(item.id, unit.id);
          return item.id;
        }),
      stored.length > 0 &&
        (() => {
          const { id } = dice.pick(stored);
          void owner.fetch(id);
          return id;
        }),
    ].filter((deed) => typeof deed === 'function');
    // With 21 loose weapons the last ten may go and eleven stay; with 20 nothing is crafted.
    // Neither crafting nor buying a unit answers an id.
    if (dice.chance(0.03) && weapons.length > 2 * CRAFTED_FROM) {
      owner.craft(weapons.slice(-CRAFTED_FROM).map(({ id }) => id));
    } else if (dice.chance(0.05) && buysUnits && units.length < MOST_UNITS) owner.buyUnit();
    else if (deeds.length > 0) return dice.pick(deeds)();
    return undefined;
  }

  /** Often what he has just put up for sale or offered somebody. */
  private pick(items: readonly SteamItem[]): SteamItem | undefined {
    const { csfloat, market, steam, trades } = this.world;
    const { steamId64 } = steam.account(this.accountName);
    const promised = new Set([
      ...market.listings(this.accountName).map(({ assetId }) => assetId),
      ...csfloat.stall(this.accountName).map(({ item }) => item.asset_id),
      ...trades
        .offers(this.accountName)
        .filter((offer) => offer.senderId === steamId64 && isLive(offer))
        .flatMap(({ senderGives }) => senderGives.map(({ id }) => id)),
    ]);
    // Three times in ten the choice is made among promised items alone, if there are such;
    // otherwise among all, where promised ones can still come up.
    const atWork = items.filter(({ id }) => promised.has(id));
    return this.dice.pick(atWork.length > 0 && this.dice.chance(0.3) ? atWork : items);
  }
}
