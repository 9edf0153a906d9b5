// A match key reads `definition:paint:quality:kit`. The kit holds the few attributes that tell
// kinds apart within one definition: which sticker, which charm, which music kit.

/** Definition index → def indices of the attributes that name the kind. */
export const IDENTITY_ATTRIBUTES: Readonly<Record<number, readonly number[]>> = {
  1209: [113], // sticker
  4609: [113], // patch
  1348: [113, 233], // sealed graffiti and its tint
  1314: [166], // music kit
  1355: [299, 314, 321], // charm, its highlight, and the sticker that a slab holds
};

/** Quality → the same. On a ★ item the kill counter tells StatTrak from plain. */
export const QUALITY_ATTRIBUTES: Readonly<Record<number, readonly number[]>> = {
  3: [81],
};

/** An attribute as the game coordinator reports it: decoded, or as its raw bytes. */
interface ItemAttribute {
  defIndex: number;
  value?: number | string | null;
  valueBytes?: Uint8Array | null;
}

export function attributeValue({ value, valueBytes }: ItemAttribute): number | string | null {
  if (typeof value === 'number' || typeof value === 'string') return value;
  if (!valueBytes || valueBytes.length < 4) return null;
  const view = new DataView(valueBytes.buffer, valueBytes.byteOffset, valueBytes.byteLength);
  return view.getUint32(0, true);
}

export function kitOf(item: {
  defIndex: number;
  quality: number;
  attributes?: readonly ItemAttribute[] | null;
}): string {
  const identity = new Set([
    ...(IDENTITY_ATTRIBUTES[item.defIndex] ?? []),
    ...(QUALITY_ATTRIBUTES[item.quality] ?? []),
  ]);
  return (item.attributes ?? [])
    .filter(({ defIndex }) => identity.has(defIndex))
    .map((attribute) => ({ defIndex: attribute.defIndex, value: attributeValue(attribute) }))
    .filter(({ value }) => value !== null)
    .sort((one, other) => one.defIndex - other.defIndex)
    .map(({ defIndex, value }) => `${defIndex}=${value}`)
    .join(',');
}

/** The match key of a kind without paint: a sticker, a patch, a charm, a thing from the store. */
export function unpaintedMatchKey(item: {
  defIndex: number;
  quality: number;
  kit?: string;
}): string {
  return `${item.defIndex}::${item.quality}:${item.kit ?? ''}`;
}
