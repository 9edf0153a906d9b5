export const STORAGE_UNIT = 1201;
const UNTRADABLE = 2;
const WEAR = 8;
export const TRADABLE_AFTER = 75;
export const TRADE_PROTECTED = 312;
const CONTAINED_COUNT = 270;
const CASKET_ID_LOW = 272;
const CASKET_ID_HIGH = 273;

/** An item as the game keeps it. */
export interface SteamItem {
  id: string;
  defIndex: number;
  quality: number;
  rarity: number;
  flags: number;
  origin: number;
  /** The name a person gave it. */
  customName: string | null;
  /** The bytes of each attribute, as hexadecimal digits, by the attribute's index. */
  attributes: Record<number, string>;
  /** The storage unit it lies in. */
  casketId: string | null;
  /** What an endurance run knows it by, whatever ids it takes. Steam tells nobody. */
  serial?: number;
}

export function steamItem(id: string, defIndex: number, rest: Partial<SteamItem> = {}): SteamItem {
  return {
    id,
    defIndex,
    quality: 4,
    rarity: 1,
    flags: 0,
    origin: 8,
    customName: null,
    attributes: {},
    casketId: null,
    ...rest,
  };
}

/** Its wear and pattern tell it from all others, as those of a real one do, whatever id it takes. */
export function rifle(id: string, casketId: string | null = null): SteamItem {
  const wear = 0.16 + ((Number(id) * Math.SQRT2) % 1) / 5;
  const attributes = { 6: float(282), 7: float(Number(id) % 1000), 8: float(wear) };
  return steamItem(id, 7, { casketId, attributes });
}

export const uint32 = (value: number): string => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes.toString('hex');
};

export const float = (value: number): string => {
  const bytes = Buffer.alloc(4);
  bytes.writeFloatLE(value);
  return bytes.toString('hex');
};

export function floatOf({ attributes }: SteamItem): number | undefined {
  const bytes = attributes[WEAR];
  return bytes === undefined ? undefined : Buffer.from(bytes, 'hex').readFloatLE();
}

export function isNeverTradable({ defIndex, attributes }: SteamItem): boolean {
  return defIndex === STORAGE_UNIT || UNTRADABLE in attributes;
}

/** Whether the item may be traded or sold at that moment. */
export function isFreeItem(item: SteamItem, nowMs: number): boolean {
  return (
    !isNeverTradable(item) &&
    !isLocked(item, TRADABLE_AFTER, nowMs) &&
    !isLocked(item, TRADE_PROTECTED, nowMs)
  );
}

/** Whether the trade that brought the item can still be taken back. */
export function isProtected(item: SteamItem, nowMs: number): boolean {
  return isLocked(item, TRADE_PROTECTED, nowMs);
}

function isLocked({ attributes }: SteamItem, lock: number, nowMs: number): boolean {
  const until = attributes[lock];
  return until !== undefined && Buffer.from(until, 'hex').readUInt32LE() * 1000 > nowMs;
}

/** How many items lie in a storage unit. */
export function containedIn(items: readonly SteamItem[], casketId: string): number {
  return items.filter((item) => item.casketId === casketId).length;
}

/** The item as the game coordinator sends it, one of all that its account owns. */
export function sentItem(item: SteamItem, owned: readonly SteamItem[]): object {
  const attributes = { ...item.attributes };
  const contained = item.defIndex === STORAGE_UNIT ? containedIn(owned, item.id) : 0;
  if (contained > 0) attributes[CONTAINED_COUNT] = uint32(contained);
  if (item.casketId !== null) {
    const id = BigInt(item.casketId);
    attributes[CASKET_ID_LOW] = uint32(Number(id & 0xffffffffn));
    attributes[CASKET_ID_HIGH] = uint32(Number(id >> 32n));
  }
  return {
    id: item.id,
    // What stands at its default value is left out.
    def_index: item.defIndex || null,
    quality: item.quality || null,
    quantity: 1,
    rarity: item.rarity || null,
    flags: item.flags || null,
    origin: item.origin || null,
    inventory: Number(BigInt(item.id) & 0xffffn),
    custom_name: item.customName,
    attribute: Object.entries(attributes).map(([index, bytes]) => ({
      def_index: Number(index),
      value_bytes: Buffer.from(bytes, 'hex'),
    })),
  };
}
