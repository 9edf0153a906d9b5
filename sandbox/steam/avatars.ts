import { AVATAR_IMAGE_HOST } from '#shared/images.ts';
import type { Route } from '../web/simulated-web.ts';

/** Draws the sun over two hills, in colours and places that follow from the picture's hash. */
function landscapeOf(hash: string): string {
  const byteAt = (index: number) => Number.parseInt(hash.slice(2 * index, 2 * index + 2), 16);
  const hue = Math.round((byteAt(0) / 255) * 360);
  const colour = (turn: number, light: number) => `hsl(${(hue + turn) % 360} 62% ${light}%)`;
  const [sunX, farY, nearY] = [24 + (byteAt(1) % 48), 50 + (byteAt(2) % 14), 64 + (byteAt(3) % 12)];
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96">
<linearGradient id="s" x2="0" y2="1"><stop stop-color="${colour(0, 38)}"/><stop offset="1" stop-color="${colour(40, 72)}"/></linearGradient>
<path fill="url(#s)" d="M0 0h96v96H0z"/><circle cx="${sunX}" cy="36" r="13" fill="${colour(60, 88)}"/>
<path fill="${colour(200, 34)}" d="M0 ${farY}Q24 ${farY - 22} 48 ${farY}T96 ${farY}V96H0z"/>
<path fill="${colour(220, 20)}" d="M0 ${nearY}Q30 ${nearY + 14} 56 ${nearY}T96 ${nearY - 8}V96H0z"/></svg>`;
}

/** The pictures of people, whichever hash is asked for. */
export const avatarRoute: Route = {
  name: 'avatar',
  method: 'GET',
  host: AVATAR_IMAGE_HOST,
  path: /^\/([0-9a-f]{40})(?:_\w+)?\.jpg$/,
  answer: ({ captures: [hash = ''] }) => ({
    status: 200,
    headers: new Headers({ 'Content-Type': 'image/svg+xml' }),
    body: landscapeOf(hash),
  }),
};
