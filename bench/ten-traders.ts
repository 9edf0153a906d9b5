import items from '#catalogue/maker/items/items.tsv?raw';
import { parseItemTable } from '#catalogue/maker/table.ts';
import { type SteamAccount, steamAccount } from '#sandbox/steam/accounts.ts';
import { Belongings } from '#sandbox/steam/belongings.ts';

/** Ten accounts with a few hundred items each, who sign in by password alone. */
export function tenTraders(now: Date): SteamAccount[] {
  const belongings = new Belongings(parseItemTable(items), now.getTime());
  return Array.from({ length: 10 }, (_, index) =>
    steamAccount(`trader${index + 1}`, index + 1, {
      guard: [],
      items: belongings.of({
        inventory: { weapon: 40, melee: 2, case: 60, sticker: 40 },
        units: { Cases: { case: 240 }, Skins: { weapon: 20 } },
      }),
    }),
  );
}
