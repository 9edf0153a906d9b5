import type { GlyphName } from '../kit/icon.tsx';

export interface SectionEntry {
  id: string;
  label: string;
  icon: GlyphName;
  /** The section needs an account in scope. */
  perAccount: boolean;
  group: string;
  blurb: string;
}

export const SECTIONS: readonly SectionEntry[] = [
  {
    id: 'portfolio',
    label: 'Portfolio',
    icon: 'dashboard',
    perAccount: false,
    group: 'Overview',
    blurb: 'Everything observed across your accounts',
  },
  {
    id: 'inventory',
    label: 'Inventory',
    icon: 'package',
    perAccount: false,
    group: 'Overview',
    blurb: 'Items by name, wherever they are',
  },
];

export const GROUPS = ['Overview', 'Markets', 'Activity'] as const;
