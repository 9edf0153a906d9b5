/*
 * Prices the stickers and charms on items and works out what they add to each item's value. The
 * names of all items are looked up in one call, then each accessory gets its reference price, and
 * only from these are the item's sums formed. Stickers and charms are summed apart, since each
 * takes its own percentage from the settings.
 */
import type { Accessory, AccessoryFields, AppliedValue } from '#shared/answers/accessories.ts';
import {
  type AppliedValueSettings,
  baseCurrencyOf,
  type DesktopSettings,
} from '#shared/answers/settings.ts';
import { type FxRates, figureOf, type MoneyFigure } from '#shared/money/amounts.ts';
import { bookUnitPrice } from '#shared/money/prices.ts';
import type { PriceRow } from '../source/price-snapshot.ts';

const REFERENCE_CURRENCY = 'USD';
const SAME_STICKER_COUNT = 4;

interface AccessoryPricing {
  /** The usable snapshot's rows of these names. */
  rows(names: readonly string[]): ReadonlyMap<string, PriceRow>;
  fx(): FxRates | null;
  settings(): Pick<DesktopSettings, 'currency' | 'appliedValue'>;
}

/** Gives each accessory its price, and each item the share of those that a buyer pays on top. */
export function priceAccessories(
  pricing: AccessoryPricing,
  items: readonly { localId: string; accessories: readonly Accessory[] }[],
): (AccessoryFields & { localId: string })[] {
  // An accessory without a name yields an empty list, which `flatMap` drops, so it is not looked
  // up.
  const names = items.flatMap(({ accessories }) =>
    accessories.flatMap(({ marketHashName }) => marketHashName || []),
  );
  const rows = pricing.rows(names);
  const settings = pricing.settings();
  const fx = pricing.fx();
  const figure = (cents: number) =>
    figureOf(cents, REFERENCE_CURRENCY, baseCurrencyOf(settings), fx);
  const withPrice = (accessory: Accessory): Accessory => {
    const row = rows.get(accessory.marketHashName ?? '');
    // A row marked absent counts as no price, the same as a missing row.
    const price = row && !row.absent ? bookUnitPrice(row) : null;
    return {
      ...accessory,
      referencePrice: price && { figure: figure(price.cents), basis: price.basis },
    };
  };
  return items.map(({ localId, accessories: named }) => {
    const accessories = named.map(withPrice);
    return {
      localId,
      accessories,
      appliedValue: appliedValueOf(accessories, settings.appliedValue, figure),
    };
  });
}

/** One that has only a bid counts at that, as it does when it is loose. */
function priceCents({ referencePrice }: Accessory): number[] {
  // A list of one or none lets `flatMap` skip what has no price, so the length of the result is
  // the number priced.
  return referencePrice ? [referencePrice.figure.native.cents] : [];
}

function appliedValueOf(
  accessories: readonly Accessory[],
  { sameStickerPercent, mixedStickerPercent, charmPercent }: AppliedValueSettings,
  figure: (cents: number) => MoneyFigure,
): AppliedValue | null {
  const stickers = accessories.filter(({ family }) => family === 'sticker');
  const charms = accessories.filter(({ kind }) => kind === 'charm-slot');
  const stickerCents = stickers.flatMap(priceCents);
  const charmCents = charms.flatMap(priceCents);
  // Four of one kit are enough, whether or not they have a price, and the rate then holds for all
  // stickers on the item, a fifth of another kit included.
  const same = stickers.some(
    ({ kitId }) => stickers.filter((other) => other.kitId === kitId).length >= SAME_STICKER_COUNT,
  );
  const shareOf = (prices: number[], percent: number) => {
    // Without this, `reduce` would throw on an empty list, as it has no starting value.
    if (prices.length === 0) return null;
    const sum = prices.reduce((total, cents) => total + cents);
    // Rounded to whole cents after summing: prices of 100 and 150 at 5 percent add 12.5, which
    // becomes 13.
    return { reference: figure(sum), percent, added: figure(Math.round((sum * percent) / 100)) };
  };
  const ofStickers = shareOf(stickerCents, same ? sameStickerPercent : mixedStickerPercent);
  const charm = shareOf(charmCents, charmPercent);
  if (!ofStickers && !charm) return null;
  // The total adds up the two rounded shares, so it matches the parts shown beside it.
  return {
    added: figure((ofStickers?.added.native.cents ?? 0) + (charm?.added.native.cents ?? 0)),
    stickers: ofStickers && { ...ofStickers, count: stickerCents.length, same },
    charm,
    unpriced: stickers.length + charms.length - stickerCents.length - charmCents.length,
  };
}
