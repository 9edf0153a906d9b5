/**
 * Every colour of the window, by name. A theme gives each of them a value and names no other,
 * so a new theme recolours every screen without touching one.
 */
export const PALETTE_TOKENS = [
  '--kv-backdrop',
  '--kv-bg',
  '--kv-surface',
  '--kv-surface-raised',
  '--kv-surface-inset',
  '--kv-field',
  '--kv-titlebar-bg',
  '--kv-titlebar-text',
  '--kv-border',
  '--kv-border-subtle',
  '--kv-border-faint',
  '--kv-border-strong',
  '--kv-hover',
  '--kv-wash',
  '--kv-text',
  '--kv-text-muted',
  '--kv-text-faint',
  '--kv-text-strong',
  '--kv-text-on-accent',
  '--kv-knob',
  '--kv-accent',
  '--kv-accent-hover',
  '--kv-accent-ink',
  '--kv-accent-border',
  '--kv-accent-wash',
  '--kv-accent-text',
  '--kv-positive',
  '--kv-positive-border',
  '--kv-positive-wash',
  '--kv-negative',
  '--kv-negative-border',
  '--kv-negative-wash',
  '--kv-art-glow',
  '--kv-scrim',
  '--kv-shadow-modal',
  '--kv-shadow-pop',
  '--kv-panel-glow',
  '--wear-fn',
  '--wear-mw',
  '--wear-ft',
  '--wear-ww',
  '--wear-bs',
  '--kv-hold-wallet',
  '--kv-hold-csfloat',
  '--kv-hold-inventory',
  '--kv-hold-listed',
  '--kv-hold-hatch',
  '--kv-series-1',
  '--kv-series-2',
  '--kv-series-3',
  '--kv-series-4',
  '--kv-series-5',
  '--kv-series-6',
  '--kv-series-7',
  '--kv-series-8',
  '--kv-avatar-bg-sl',
  '--kv-avatar-ring-sl',
  '--kv-avatar-text-sl',
] as const;

export type PaletteToken = (typeof PALETTE_TOKENS)[number];

export const THEME_IDS = ['dark', 'light', 'amber', 'neon'] as const;

export type ThemeId = (typeof THEME_IDS)[number];

export interface Theme {
  id: ThemeId;
  label: string;
  description: string;
  scheme: 'dark' | 'light';
  palette: Readonly<Record<PaletteToken, string>>;
}
