import type { RecordConnection } from './connection.ts';

interface MarketplaceProtection {
  preventDuplicates: boolean;
  version: number;
}

// The shell keeps the setting and tells it after every start, so it lives as long as the record is
// open. Until it is told, the careful answer holds.
const settings = new WeakMap<RecordConnection, MarketplaceProtection>();
const careful: MarketplaceProtection = { preventDuplicates: true, version: 1 };

/** Whether a second listing of an item on another venue is refused. */
export function marketplaceProtection(record: RecordConnection): MarketplaceProtection {
  return { ...(settings.get(record) ?? careful) };
}

export function setMarketplaceProtection(
  record: RecordConnection,
  preventDuplicates: boolean,
): void {
  const present = marketplaceProtection(record);
  if (preventDuplicates === present.preventDuplicates) return;
  settings.set(record, { preventDuplicates, version: present.version + 1 });
}
