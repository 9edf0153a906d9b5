/*
 * Paints the theme that the query asks for, dark by default, and then loads and draws the one
 * scene it names.
 */
import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';
import { resolveTheme, type ThemePreference } from '#shared/themes/themes.ts';
import { paint } from '../lib/appearance/palette.ts';

// One part of the window on a page of its own: `testing/scene.html?scene=kit&theme=neon`.
const scenes = import.meta.glob<{ default: ComponentType }>('./scenes/*.tsx');

const wanted = new URLSearchParams(location.search);
paint(resolveTheme((wanted.get('theme') ?? 'dark') as ThemePreference, true));

/**
 * The glob is lazy: only the chosen module runs, and an unknown name gives undefined and ends in
 * the error.
 */
const scene = await scenes[`./scenes/${wanted.get('scene')}.tsx`]?.();
const root = document.getElementById('root');
if (!scene || !root) throw new Error(`There is no scene "${wanted.get('scene')}".`);
createRoot(root).render(<scene.default />);
