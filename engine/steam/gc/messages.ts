// Messages to the game coordinator that its client does not send, or sends in an outdated form.

/** The type of the message that names an item, and of the notice that it was named. */
export const NAME_ITEM = 1006;

const VARINT = 0;
const BYTES = 2;

const head = (field: number, wireType: number) => Buffer.from([(field << 3) | wireType]);

function varint(value: string | number): Buffer {
  const bytes: number[] = [];
  let rest = BigInt(value);
  for (; rest > 0x7fn; rest >>= 7n) bytes.push(Number(rest & 0x7fn) | 0x80);
  bytes.push(Number(rest));
  return Buffer.from(bytes);
}

/** Names an item with a name tag. A storage unit needs none, and then `toolId` is 0. */
export function encodeNameItem(toolId: string | 0, itemId: string, name: string): Buffer {
  const text = Buffer.from(name);
  return Buffer.concat([
    head(1, VARINT),
    varint(toolId),
    head(2, VARINT),
    varint(itemId),
    head(4, BYTES),
    varint(text.length),
    text,
  ]);
}
