// Definition indices of the kinds that are told apart by an attribute, and those attributes.
export const STICKER = 1209;
export const PATCH = 4609;
export const CHARM = 1355;
export const MUSIC_KIT = 1314;
/** Stickers and patches share one numbering. */
export const STICKER_ATTRIBUTE = 113;
export const CHARM_ATTRIBUTE = 299;
export const HIGHLIGHT_ATTRIBUTE = 314;
/** The sticker inside a slab, which is a charm of its own kind. */
export const SLAB_ATTRIBUTE = 321;
export const SLAB = 37;
export const MUSIC_ATTRIBUTE = 166;

interface MatchKeyParts {
  def: number;
  paint: number | null;
  quality: number;
  /** Attribute → value, for what tells kinds of one definition apart. */
  kit: ReadonlyMap<number, number>;
}

/** Whether the text is a definition index, a paint index or a kit id. */
export function isId(text: string): boolean {
  return /^\d{1,9}$/.test(text);
}

export function parseMatchKey(matchKey: string): MatchKeyParts | null {
  const [def = '', paint = '', quality, kit, ...rest] = matchKey.split(':');
  if (kit === undefined || rest.length > 0 || !isId(def) || (paint && !isId(paint))) {
    return null;
  }
  const attributes = new Map<number, number>();
  for (const piece of kit.split(',')) {
    const [attribute = '', value = ''] = piece.split('=');
    if (isId(attribute) && isId(value)) attributes.set(Number(attribute), Number(value));
  }
  return {
    def: Number(def),
    paint: paint ? Number(paint) : null,
    quality: Number(quality),
    kit: attributes,
  };
}
