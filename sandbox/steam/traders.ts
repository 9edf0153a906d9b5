import type { ItemRow } from '#catalogue/maker/table.ts';
import type { SteamAccount } from './accounts.ts';
import { Belongings, type Trader } from './belongings.ts';
import { threeAccounts } from './cast.ts';

/** Three thousand items beside the twelve storage units, and most of them Cora's. */
const traders: Record<string, Trader> = {
  cora: {
    inventory: {
      weapon: 205,
      melee: 6,
      glove: 4,
      case: 45,
      sticker: 30,
      keychain: 6,
      agent: 8,
      musickit: 3,
      graffiti: 8,
      collectible: 5,
    },
    units: {
      // As full as a storage unit can be.
      Cases: { case: 1000 },
      Stickers: { sticker: 400 },
      Capsules: { case: 250 },
      'Trade-ups': { weapon: 180 },
      'AK & M4 🔥': { weapon: 120 },
      '': {},
    },
  },
  finn: {
    inventory: { weapon: 100, melee: 3, glove: 2, sticker: 15, keychain: 8, case: 12 },
    units: {
      Crafts: { weapon: 90 },
      Charms: { keychain: 60 },
      Graffiti: { graffiti: 40 },
      'Sticker für später': { sticker: 30 },
    },
    namedStock: { 7: 'Old faithful', 42: 'Butter knife' },
    openedGraffiti: 22,
  },
  quinn: {
    inventory: { weapon: 60, case: 20, agent: 5, sticker: 5 },
    units: { Investments: { case: 210 }, 'Odds and ends': { agent: 20, patch: 50 } },
    namedStock: { 9: 'One day' },
    openedGraffiti: 4,
  },
};

/** The accounts of the sandbox with all that they own. */
export function threeTraders(table: readonly ItemRow[], now: Date): SteamAccount[] {
  const belongings = new Belongings(table, now.getTime());
  return threeAccounts().map((account) => {
    const trader = traders[account.accountName];
    return { ...account, items: trader ? belongings.of(trader) : [] };
  });
}
