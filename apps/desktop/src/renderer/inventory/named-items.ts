import { formatFloat } from '../lib/words/items.ts';

interface KnownItem {
  localId: string | null;
  name: string;
  paintWear?: number | null;
}

/** How the engine tells of one item: "Item 7 is …", "The listing of item 7 is …". */
const ITEM = /(?:\bItem|(?<=\b(?:of|kept|on) )item) ([\w-]+)/;

export function itemIdIn(sentence: string): string | undefined {
  return ITEM.exec(sentence)?.[1];
}

/**
 * One item can have a whole command refused. The engine tells of it by an id that a trader sees
 * nowhere, so it is named here; its float tells it from others of its name.
 */
export function withItemNamed(sentence: string, items: readonly KnownItem[]): string {
  return sentence.replace(ITEM, (words, id) => {
    const item = items.find(({ localId }) => localId === id);
    if (item === undefined) return words;
    return item.paintWear == null
      ? item.name
      : `${item.name} with float ${formatFloat(item.paintWear)}`;
  });
}
