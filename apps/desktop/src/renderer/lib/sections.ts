import type { GlyphName } from '../kit/icon.tsx';

/** Of the last two, the window's state says which page it is. */
export const SECTION_IDS = [
  'portfolio',
  'inventory',
  'trades',
  'items',
  'listings',
  'buy-orders',
  'records',
  'store',
  'settings',
  'host-page',
  'extension',
] as const;

export type SectionId = (typeof SECTION_IDS)[number];

export type SettingsPageId = 'general' | 'kestrova' | 'engine' | 'overview' | 'steam' | 'csfloat';

export const RECORD_TAB_ENTRIES = [
  { id: 'orders', label: 'Orders', icon: 'receipt' },
  { id: 'history', label: 'History', icon: 'history' },
  { id: 'trades', label: 'Trades', icon: 'arrow-left-right' },
  { id: 'ledger', label: 'Ledger', icon: 'book' },
] as const;

export type RecordTab = (typeof RECORD_TAB_ENTRIES)[number]['id'];

/** A place in the window that a notification or a view leads to. */
export interface NavigationRoute {
  section: SectionId;
  settings?: SettingsPageId;
  tab?: RecordTab;
  /** Is put in scope; null for all accounts. */
  accountId?: string | null;
  /** Opens the work panel too. */
  panel?: 'work';
}

export const GROUPS = ['Overview', 'Markets', 'Activity'] as const;

export interface SectionEntry {
  id: SectionId;
  label: string;
  icon: GlyphName;
  group: (typeof GROUPS)[number] | 'Settings';
  /** It needs an account in scope. */
  perAccount?: boolean;
  /** What the section is for, in the hover text of its item. */
  blurb: string;
}

/** Stands in the sidebar's foot. */
export const SETTINGS: SectionEntry = {
  id: 'settings',
  label: 'Settings',
  icon: 'settings',
  group: 'Settings',
  blurb: 'This window, and the selected account with its marketplaces',
};

/** In the order of the sidebar. */
const SECTIONS: readonly SectionEntry[] = [
  {
    id: 'portfolio',
    label: 'Portfolio',
    icon: 'dashboard',
    group: 'Overview',
    blurb: 'Everything observed across your accounts',
  },
  {
    id: 'inventory',
    label: 'Inventory',
    icon: 'package',
    group: 'Overview',
    blurb: 'Items by name, wherever they are',
  },
  {
    id: 'trades',
    label: 'Trades',
    icon: 'arrow-left-right',
    group: 'Overview',
    blurb: 'Current and past trades, and what each was for',
  },
  {
    id: 'items',
    label: 'Items',
    icon: 'trending-up',
    group: 'Overview',
    blurb: 'Any market item: its order book, its price history and its float curve',
  },
  {
    id: 'listings',
    label: 'Listings',
    icon: 'layers',
    group: 'Markets',
    blurb: 'Everything listed, on every account and venue',
  },
  {
    id: 'buy-orders',
    label: 'Buy orders',
    icon: 'shopping-cart',
    group: 'Markets',
    blurb: 'Every open buy order, on every account and venue',
  },
  {
    id: 'records',
    label: 'Records',
    icon: 'history',
    group: 'Activity',
    blurb: 'Orders, market history, trades and the ledger',
  },
  {
    id: 'store',
    label: 'Store',
    icon: 'tag',
    group: 'Markets',
    perAccount: true,
    blurb: 'Keys, tools and passes from the CS2 in-game store',
  },
  SETTINGS,
];

/** Left out of the sidebar, and shown only when a route names them. */
const HIDDEN_SECTIONS: ReadonlySet<SectionId> = new Set(['store']);

export function findSection(id: SectionId): SectionEntry | undefined {
  return SECTIONS.find((entry) => entry.id === id);
}

/** The sections a person can go to. */
export function listedSections(): SectionEntry[] {
  return SECTIONS.filter(({ id }) => !HIDDEN_SECTIONS.has(id));
}

/** The section that is shown: the chosen one, or the first that there is. */
export function currentSection(chosen: SectionId): SectionEntry {
  const entry = findSection(chosen) ?? listedSections()[0];
  if (!entry) throw new Error('The window has no section to show.');
  return entry;
}
