import type { MoneyFigure } from '../money/amounts.ts';

/** A sticker, patch or charm on an item, as the record holds it. */
export interface AppliedAccessory {
  kind: 'sticker-slot' | 'charm-slot';
  slot: number;
  kitId: number;
  /** How much of a sticker is scraped off, from 0 to 1. */
  wear: number | null;
  /** A charm's pattern number. */
  pattern: number | null;
  /** The moment of a match that a souvenir charm shows. */
  highlight: number | null;
  /** The sticker inside a charm that holds one. */
  wrappedKitId: number | null;
}

/** What is applied to one item: the engine's answer to "inventory.accessories" is a list of these. */
export interface ItemAccessories {
  localId: string;
  accessories: AppliedAccessory[];
}

export type AccessoryFamily = 'sticker' | 'patch' | 'charm';

/** The same, named by the catalogue and priced by the shell. */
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

export interface ReferencePrice {
  figure: MoneyFigure;
  basis: 'mid' | 'ask-only' | 'bid-only';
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
