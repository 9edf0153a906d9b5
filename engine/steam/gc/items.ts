import type { GcAttributeKind, GcItem, GcItemAttribute } from '#shared/venues/gc-items.ts';
import type { CoordinatorItem } from '../libraries/coordinator-client.ts';
import { attributeDefinitions } from './attributes.ts';

const EXPIRES_AT = 183;
const UNIQUE = 4;

/** An item of the game coordinator as the rest of the engine knows it. */
export function toGcItem(item: CoordinatorItem): GcItem {
  const expiresAtSeconds = attributeUint32(item, EXPIRES_AT);
  return {
    id: String(item.id),
    defIndex: item.def_index ?? 0,
    quality: item.quality ?? UNIQUE,
    ...given({
      quantity: item.quantity,
      paintIndex: item.paint_index,
      paintWear: item.paint_wear,
      paintSeed: item.paint_seed,
      rarity: item.rarity,
      flags: item.flags,
      origin: item.origin,
      tradableAfter: item.tradable_after?.toISOString(),
    }),
    // Here a null says something: the item lies in no storage unit, or it has no name any more.
    ...(item.casket_id !== undefined && { casketId: item.casket_id }),
    ...given({ casketContainsCount: item.casket_contained_item_count }),
    ...(item.custom_name !== undefined && { customName: item.custom_name }),
    ...(item.attribute && { attributes: item.attribute.map(toGcItemAttribute) }),
    ...given({
      expiresAt: expiresAtSeconds === null ? null : new Date(expiresAtSeconds * 1000).toISOString(),
    }),
  };
}

type Given<Fields> = { [Name in keyof Fields]?: NonNullable<Fields[Name]> };

/** The fields that have a value. */
function given<Fields extends object>(fields: Fields): Given<Fields> {
  const present: Given<Fields> = {};
  for (const name in fields) {
    const value = fields[name];
    if (value !== null && value !== undefined) present[name] = value;
  }
  return present;
}

function toGcItemAttribute({
  def_index,
  value,
  value_bytes: valueBytes,
}: CoordinatorItem['attribute'][number]): GcItemAttribute {
  const defIndex = def_index ?? 0;
  const decoded = decodeAttributeValue(defIndex, valueBytes);
  return {
    defIndex,
    ...(valueBytes && { valueBytes }),
    ...(decoded ?? (value !== null && { value })),
  };
}

/** Reads a value as the game wrote it; null where the bytes or their meaning are not known. */
export function decodeAttributeValue(
  defIndex: number,
  valueBytes: Buffer | null,
): { kind: GcAttributeKind; value: number | string } | null {
  const kind = attributeDefinitions.get(defIndex)?.kind;
  if (kind === undefined || valueBytes === null) return null;
  const value = read(kind, valueBytes);
  return value === null ? null : { kind, value };
}

function read(kind: GcAttributeKind, bytes: Buffer): number | string | null {
  switch (kind) {
    case 'uint32':
      return bytes.length < 4 ? null : bytes.readUInt32LE(0);
    case 'float':
      return bytes.length < 4 ? null : bytes.readFloatLE(0);
    case 'floored-float':
      return bytes.length < 4 ? null : Math.floor(bytes.readFloatLE(0));
    case 'string':
      // The first two bytes are a field's head and the length of the text.
      return bytes.toString('utf8', 2);
    case 'vector':
      return bytes.length < 12 ? null : [0, 4, 8].map((at) => bytes.readFloatLE(at)).join();
  }
}

/** The first four bytes of an attribute as a number, whatever their kind; null without them. */
function attributeUint32(
  { attribute }: Pick<CoordinatorItem, 'attribute'>,
  defIndex: number,
): number | null {
  const bytes = attribute?.find(({ def_index }) => def_index === defIndex)?.value_bytes;
  return bytes && bytes.length >= 4 ? bytes.readUInt32LE(0) : null;
}
