import { nameAccessory } from '#catalogue/naming/accessories.ts';
import { inPieces, readInPieces } from '#market/pieces.ts';
import { priceAccessories } from '#market/valuation/applied-value.ts';
import type { AccessoryFields } from '#shared/answers/accessories.ts';
import type { AppliedAccessory, ItemAccessories } from '#shared/answers/inventory.ts';
import type { MarketContext } from '../market/context.ts';

/** The most items that the engine answers about at once. */
const ACCESSORY_BATCH = 250;

type DescribedAccessories = AccessoryFields & { localId: string };

/** Names and prices what is applied to items. */
export function describeAccessories(
  { catalogue, market, settings }: MarketContext,
  items: readonly ItemAccessories[],
): DescribedAccessories[] {
  const named = items.map(({ localId, accessories }) => ({
    localId,
    accessories: accessories.map((accessory) => nameAccessory(catalogue.catalogue, accessory)),
  }));
  const { host } = market;
  const pricing = {
    rows: (names: readonly string[]) => host.coveredRows(names),
    fx: host.store.latestFx,
    settings: () => settings.current(),
  };
  return priceAccessories(pricing, named);
}

/**
 * The names that tell whether an item is worth more than a bare one, as far as no hourly price does. Old
 * stickers come first, as the dear ones are among them.
 */
export async function accessoriesToRead(
  { catalogue, market }: MarketContext,
  applied: readonly AppliedAccessory[],
): Promise<string[]> {
  const names = new Set<string>();
  const inOrder = applied.toSorted((one, other) => one.kitId - other.kitId);
  await inPieces(inOrder, (some) => {
    for (const accessory of some) {
      const { family, marketHashName } = nameAccessory(catalogue.catalogue, accessory);
      if (marketHashName && family !== 'patch') names.add(marketHashName);
    }
  });
  const covered = await readInPieces([...names], (some) => market.host.coveredRows(some));
  return [...names].filter((name) => !covered.has(name));
}

interface ItemRow {
  accountId: string;
  localId: string | null;
}

/** Gives rows what is applied to their items. Where that cannot be read, a row stays as it was. */
export async function withAccessories<Row extends ItemRow>(
  rows: readonly Row[],
  read: (accountId: string, localIds: string[]) => Promise<DescribedAccessories[]>,
): Promise<(Row & Partial<AccessoryFields>)[]> {
  const accounts = new Map<string, Set<string>>();
  for (const { accountId, localId } of rows) {
    if (!localId) continue;
    accounts.set(accountId, (accounts.get(accountId) ?? new Set()).add(localId));
  }
  const found = new Map<string, AccessoryFields>();
  const readAccount = async (accountId: string, localIds: string[]) => {
    for (let start = 0; start < localIds.length; start += ACCESSORY_BATCH) {
      const batch = await read(accountId, localIds.slice(start, start + ACCESSORY_BATCH));
      for (const { localId, ...fields } of batch) found.set(`${accountId}\n${localId}`, fields);
    }
  };
  await Promise.allSettled(
    [...accounts].map(([accountId, localIds]) => readAccount(accountId, [...localIds])),
  );
  return rows.map((row) => Object.assign({}, row, found.get(`${row.accountId}\n${row.localId}`)));
}
