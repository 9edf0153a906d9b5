import type { MoneyFigure } from '../money/amounts.ts';
import type { PriceBasis } from '../money/prices.ts';
import type { AppliedAccessory } from './inventory.ts';

export type AccessoryFamily = 'sticker' | 'patch' | 'charm';

/** A sticker, patch or charm on an item, named by the catalogue and priced by the shell. */
export interface Accessory extends Omit<AppliedAccessory, 'highlight' | 'wrappedKitId'> {
  family: AccessoryFamily;
  /** None while the catalogue does not know it. */
  name: string | null;
  /** None when it cannot be traded by itself. */
  marketHashName: string | null;
  imageUrl: string | null;
  referencePrice: ReferencePrice | null;
}

/** What a row of an item carries once its accessories are known. */
export interface AccessoryFields {
  accessories: Accessory[];
  appliedValue: AppliedValue | null;
}

interface ReferencePrice {
  figure: MoneyFigure;
  basis: PriceBasis;
}

interface AppliedShare {
  reference: MoneyFigure;
  percent: number;
  added: MoneyFigure;
}

/** What the accessories of an item add to its price. */
export interface AppliedValue {
  added: MoneyFigure;
  stickers: (AppliedShare & { count: number; same: boolean }) | null;
  charm: AppliedShare | null;
  /** Accessories without a usable price. */
  unpriced: number;
}
