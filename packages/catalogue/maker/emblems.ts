import { EMBLEM_HOST } from '#shared/images.ts';
import { sha256Hex } from '../documents.ts';
import type { Drawing } from './drawings/drawing.ts';
import { drawingOf } from './drawings/index.ts';
import { type Finish, finishOf } from './finish.ts';
import type { ItemRow } from './table.ts';

/** The stand-in picture of an item: its kind as a shape, its finish as colour. */
export function emblemOf(row: ItemRow): { name: string; svg: string } {
  const svg = paint(drawingOf(row), finishOf(row));
  // Named after its content, so that a picture never changes under its name.
  return { name: `${sha256Hex(svg)}.svg`, svg };
}

export function emblemUrl(name: string): string {
  return `https://${EMBLEM_HOST}/free/v1/catalogue/emblems/${name}`;
}

function paint({ solid, soft, faint, dark, lines }: Drawing, { from, to }: Finish): string {
  const part = (path: string | undefined, attributes: string) =>
    path ? `<path ${attributes}d="${path}"/>` : '';
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 72" fill="url(#f)">',
    '<linearGradient id="f" gradientUnits="userSpaceOnUse" x1="12" y1="8" x2="84" y2="64">',
    `<stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient>`,
    part(soft, 'opacity=".62" '),
    part(solid, ''),
    part(faint, 'opacity=".4" '),
    part(dark, 'fill="#000" opacity=".34" '),
    part(
      lines,
      'fill="none" stroke="url(#f)" stroke-width="1.8" stroke-linecap="round" opacity=".7" ',
    ),
    '</svg>',
  ].join('');
}
