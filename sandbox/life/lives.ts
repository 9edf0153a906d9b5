/** What a trader has, and how he came by it. */
export interface Life {
  /** Of the Steam wallet. */
  currency: number;
  walletCents: number;
  csfloatCents: number;
  /** What he buys and sells, by the market's names. */
  deals: readonly string[];
  /** How many items of his inventory are for sale, on each venue. */
  onSale: { steam: number; csfloat: number };
  /** What he wants to buy: names with how many. */
  wanted: { steam: Record<string, number>; csfloat: Record<string, number> };
}

const USD = 1;
const EUR = 3;

export const LIVES: Readonly<Record<string, Life>> = {
  cora: {
    currency: USD,
    walletCents: 41_273,
    csfloatCents: 88_460,
    deals: [
      'AK-47 | Redline (Field-Tested)',
      'AK-47 | Vulcan (Minimal Wear)',
      'AWP | Asiimov (Field-Tested)',
      'Desert Eagle | Printstream (Field-Tested)',
      'M4A1-S | Printstream (Field-Tested)',
      'M4A4 | Neo-Noir (Minimal Wear)',
      'Glove Case',
      'Fracture Case',
      'Snakebite Case',
    ],
    onSale: { steam: 14, csfloat: 9 },
    wanted: {
      steam: { 'Fracture Case': 200, 'AK-47 | Redline (Field-Tested)': 3, 'Snakebite Case': 100 },
      csfloat: { 'AWP | Asiimov (Field-Tested)': 1, 'AK-47 | Vulcan (Minimal Wear)': 1 },
    },
  },
  finn: {
    currency: EUR,
    walletCents: 18_650,
    csfloatCents: 23_115,
    deals: [
      'AK-47 | Slate (Field-Tested)',
      'AK-47 | Asiimov (Field-Tested)',
      'AWP | Atheris (Minimal Wear)',
      'Glock-18 | Vogue (Minimal Wear)',
      'USP-S | Cortex (Field-Tested)',
      'USP-S | Kill Confirmed (Field-Tested)',
      'Recoil Case',
    ],
    onSale: { steam: 8, csfloat: 5 },
    wanted: {
      steam: { 'Recoil Case': 50, 'USP-S | Cortex (Field-Tested)': 2 },
      csfloat: { 'AK-47 | Asiimov (Field-Tested)': 1 },
    },
  },
  quinn: {
    currency: USD,
    walletCents: 9_412,
    csfloatCents: 15_780,
    deals: [
      'AWP | Hyper Beast (Field-Tested)',
      'M4A1-S | Hyper Beast (Field-Tested)',
      'P250 | Asiimov (Field-Tested)',
      'Clutch Case',
      'Revolution Case',
    ],
    onSale: { steam: 5, csfloat: 3 },
    wanted: {
      steam: { 'Clutch Case': 40, 'P250 | Asiimov (Field-Tested)': 2 },
      csfloat: { 'M4A1-S | Hyper Beast (Field-Tested)': 1 },
    },
  },
};

/** People whose inventories the world does not keep. */
export const PARTNERS = ['76561199041528637', '76561198837702214', '76561199210480955'] as const;
