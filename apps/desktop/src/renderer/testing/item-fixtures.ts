import type { Accessory, AppliedValue } from '#shared/answers/accessories.ts';

/** A drawing in place of an item's picture. */
export function picture(colour: string): string {
  const shape = `<path fill="${colour}" d="M8 40h52l6-8h22v8H68l-6 8H44l-6 14H26l6-14H8z"/>`;
  return `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 72">${shape}</svg>`,
  )}`;
}

const usd = (cents: number) => ({ native: { cents, currency: 'USD' }, converted: null });

function sticker(slot: number, wear: number | null): Accessory {
  return {
    kind: 'sticker-slot',
    slot,
    kitId: 4900 + slot,
    family: 'sticker',
    name: `Sticker | Crown ${slot}`,
    wear,
    pattern: null,
    marketHashName: `Sticker | Crown ${slot}`,
    imageUrl: picture('#4b69ff'),
    referencePrice: { figure: usd(23_100), basis: 'mid' },
  };
}

export const accessories: Accessory[] = [
  sticker(0, null),
  sticker(1, 0.004),
  sticker(2, 0.62),
  {
    kind: 'charm-slot',
    slot: 0,
    kitId: 12,
    family: 'charm',
    name: null,
    wear: null,
    pattern: 4411,
    marketHashName: null,
    imageUrl: null,
    referencePrice: null,
  },
];

export const appliedValue: AppliedValue = {
  added: usd(4620),
  stickers: { reference: usd(46_200), percent: 10, added: usd(4620), count: 3, same: false },
  charm: null,
  unpriced: 1,
};
