/*
 * Holds the path data for rifles, submachine guns and heavy weapons as three tables of plain
 * strings, fixed once the module has loaded. A gun lies with its muzzle to the right and is split
 * by tone: `solid` for the main body and barrel, `soft` for parts such as stock and grip, `faint`
 * and `dark` for small details, `lines` for what is stroked. Nothing ties these strings together:
 * parts meet only because their coordinates agree, so moving one part means finding its neighbours
 * in the other tones.
 */
import { box, type Drawing } from './drawing.ts';

/**
 * One tube from x 30 to 51 with a wider piece at each end, which overlap it by 1 and 0.5 so that
 * no seam shows. It is appended to the `solid` of `awp`, `ssg08`, `scar20` and `g3sg1`. Its place
 * is fixed, and the two `faint` mounts of those rifles, at x 35 and 46, start just under the
 * tube's lower edge at 25.9. Moving the scope therefore means moving the mounts in all four.
 */
const SCOPE = 'M30 22.5h21v3.4H30zM25.5 21.5h5.5v5.4h-5.5zM50.5 20.5H59l1 .8v5.8l-1 .8h-8.5z';

/**
 * The stroke in `lines` has to fit between grip and magazine: in `ak` the grip ends at x 40, the
 * curve runs from 40.5 to 46.5, and the magazine begins at 46.5. A pair of numbers that follows an
 * `M` point without a letter is a straight line, so "M28 36 8 41V29" in `galil` draws two edges of
 * an open stock. `m4a1` and `m4a4` repeat the same receiver, grip and magazine, and a change to
 * one does not reach the other.
 */
export const RIFLES = {
  ak: {
    soft: 'M3 33.5 25 29h6v8.5h-4L8.5 45.5 4 45zM54.5 31.5H71l1.5 1.5v4.5h-18zM33.5 38.8h6.5l-3.6 11.7h-6z',
    solid:
      'M30 29.5c0-1.7 1-2.7 2.7-2.7H50l4.5 2.7V38H30zM54.5 28H72v2.5H54.5zM72.5 28h3v6h-3zM75.5 31.5H93v2.3H75.5zM85 26h2v6h-2zM89.5 30.7H94v4h-4.5zM46.5 38.8h8.3c.8 5.6 3.2 10.4 7.2 14.2l-6.8 4.5c-5-4.6-8-10.7-8.7-18.7z',
    lines: 'M40.5 39.5c.6 3.6 4.3 4.3 6 1.5',
  },
  galil: {
    soft: 'M52 30h19v6.5H52zM32 38h6.5L35 50h-6z',
    solid:
      'M28 28h24v9.5H28zM71 31.5h20v2.5H71zM82 26.5h2V32h-2zM87 30.3h6v4.5h-6zM45 38.5h9c.5 6 2 11 5 15l-7.5 3.5c-4-5-6-11-6.5-18.5zM34 24.5h8V28h-8z',
    lines: 'M28 31H8M28 36 8 41V29M39.5 39c.6 3.6 4.3 4.3 6 1.5',
  },
  m4a1: {
    soft: 'M4 30.5h11.5V37l-3.5 1L7.5 43H4zM51 29.5h17.5l1 1.5v4.5l-1 1.5H51zM29.5 39H36l-3.3 11.5h-6z',
    faint: 'M15.5 31.5H26v4H15.5z',
    solid:
      'M26 29.5h24V38H26zM28 26.5h42v2H28zM64 22.5h2.2v4H64zM29 23h5v3.5h-5zM69.5 31.5h5v3h-5zM75 29.7h16.5a1.5 1.5 0 0 1 1.5 1.5v3.6a1.5 1.5 0 0 1-1.5 1.5H75zM41 39h8l2.6 13.5-7.8 1.3z',
    lines: 'M36.3 39.7c.5 3.3 3.6 3.9 5.2 1.3',
  },
  m4a4: {
    soft: 'M4 30.5h13V37l-4 1-5 5H4zM51 29h20v8H51zM29.5 39H36l-3.3 11.5h-6z',
    faint: 'M17 31.5h9v4h-9z',
    solid:
      'M26 29.5h24V38H26zM31 24h13l3 5.5H28zM71 31.5h20v2.8H71zM74 24.5h2.5l1.5 7h-4zM87 30.5h5v4.8h-5zM41 39h8l2.6 13.5-7.8 1.3z',
    dark: 'M34 26h7v2h-7zM54 31h14v1H54zM54 34h14v1H54z',
    lines: 'M36.3 39.7c.5 3.3 3.6 3.9 5.2 1.3',
  },
  famas: {
    soft: 'M4 30h30v11H12l-4 3H4zM52 32h18v6H52zM47 39h6l-3 10.5h-5.5z',
    solid:
      'M34 30.5h18V39H34zM30 22h40l2 3.5h-3.5v6h-3V26H36v4.5h-4zM70 33h22v2.5H70zM86 32h5v4.5h-5zM22 41.5h8.5L33 54.5l-8 1z',
    dark: 'M8 33h16v1.5H8zM56 34h12v1H56z',
    lines: 'M53 39.5c.5 3.5 4 4 5.5 0',
  },
  aug: {
    soft: 'M4 29.5h32l6 8-9 5H15l-7 3H4zM62 38h4.5l1.5 12h-5zM41 40h6l-3 9.5h-5z',
    solid:
      'M36 29.5h28V38H41zM64 32h27v2.5H64zM86 31h5v4.5h-5zM36 20.5h24v6H36zM33 22h3v3h-3zM60 22h3v3h-3zM44 26.5h3v3h-3zM54 26.5h3v3h-3zM18 43h9l3.5 13-8 2z',
    dark: 'M8 32.5h18V34H8zM44 33h14v1.5H44z',
    lines: 'M47 39c1 6 12 5.5 13.5-1',
  },
  sg553: {
    soft: 'M4 30h12v7.5L9 42H4zM52 30h16v7.5H52zM31 38.5h6.5l-3 12h-6z',
    faint: 'M16 31h10v2.5H16zM16 35h10v2.5H16z',
    solid:
      'M26 29.5h26v8.5H26zM68 32h24v2.5H68zM87 31h5v4.5h-5zM32 20.5h18l2 1.5v3.5l-2 1.5H32zM37 27h2.5v2.5H37zM45 27h2.5v2.5H45zM43 38.8h9c.5 5.5 2.5 10.5 6 14.5l-7 4c-4.5-5-7.5-11-8-18.5z',
    dark: 'M55 32h11v1H55zM55 34.5h11v1H55z',
    lines: 'M37.5 39.5c.6 3.5 4 4 5.5 1',
  },
  awp: {
    soft: 'M3 34l19-3.5h8V38l-6.5 1.5L17 48h-5.5l2.8-7L5 44H3zM41 38.3h8.5V43H41z',
    solid: `M31 30.5h30l2 1.5v4.5l-2 1H31zM63.5 32H87v2.3H63.5zM86.5 30.7H94v5h-7.5z${SCOPE}`,
    faint: 'M35 26.5h2.6V30H35zM46 26.5h2.6V30H46z',
    lines: 'M33.5 34.5 31 40.5M66 35.5 62.5 46M70 35.5 73.5 46',
  },
  ssg08: {
    soft: 'M3 32.5 24 30h8v6.5l-8 1.5-3 8h-6l2-6.5L6 42H3zM42 37h7v5h-7z',
    solid: `M32 30.5h27v5.5H32zM59 31.5h32v2H59zM88 30.5h5v4h-5z${SCOPE}`,
    faint: 'M35 26.5h2.6v4H35zM46 26.5h2.6v4H46z',
    lines: 'M34 35.5 31 41',
  },
  scar20: {
    soft: 'M4 29h15v9l-4 1.5L9 44H4zM29 39h6.5L32 51h-6z',
    solid: `M19 29h45v9H19zM64 31.5h24v2.5H64zM86.5 30h6.5v5.5h-6.5zM42 39h8.5l1.5 12h-8.5z${SCOPE}`,
    faint: 'M35 26h2.6v3H35zM46 26h2.6v3H46z',
    dark: 'M46 31.5h16v1H46zM46 34h16v1H46zM22 31.5h10V34H22z',
    lines: 'M36 39.7c.5 3.3 4 3.9 5.5 1',
  },
  g3sg1: {
    soft: 'M3 30.5 24 29v9l-9 2-7 4.5H3zM52 30.5h17V37H52zM30 38.5h6.5L33 50h-6z',
    solid: `M24 29h28v9H24zM69 32h21v2.5H69zM87 31h5.5v4.5H87zM42 38.8h8.5l3.5 12.7-8 2z${SCOPE}`,
    faint: 'M35 26h2.6v3H35zM46 26h2.6v3H46z',
    dark: 'M54.5 33h12v1.5h-12z',
    lines: 'M36.5 39.5c.6 3.5 4 4 5.5 1',
  },
} satisfies Record<string, Drawing>;

/**
 * Sections are butted end to end across tones. In `mac10` the body runs from x 22 to 66, the
 * `soft` piece from 66 to 75 and the barrel from 75 to 86, so a longer body must push both others
 * along. The tube under `bizon` is 7 high and closed by arcs of radius 3.5, half of that; change
 * the height and the radius together, or the ends are no longer half circles.
 */
export const SMGS = {
  mac10: {
    soft: 'M66 29.5h9v5h-9zM28 23.5h28V26H28zM8 28h14v2.2H10.5v9.3H8z',
    solid: 'M22 27h44v10H22zM75 30.8h11v2.4H75zM34 38h8l-3.5 18H31z',
    faint: box(58, 38, 5, 8),
    lines: 'M42.5 38.5c.5 3.6 5 4 6.5 0',
  },
  mp9: {
    soft: 'M60 36.5h6V47l-5.5-1zM30 37.5h9L36 56h-8z',
    solid: 'M20 26h48v10.5H20zM68 29h12v4.5H68zM28 22.5h26V26H28zM31 56h6.5l-.5 6H30z',
    dark: 'M24 29h12v2H24zM46 28.5h16V30H46zM46 32h16v1.5H46z',
    lines: 'M20 29H7v9M40 38c1 6 10 6 11-1',
  },
  mp7: {
    soft: 'M56 37h7l-1 11h-5zM30 37.5h9.5L38 57h-8z',
    solid: 'M20 26.5h47v10H20zM67 29.5h15v4H67zM26 23h36v2H26zM31 21h3v3h-3zM57 21h3v3h-3z',
    dark: 'M24 30h14v1.5H24zM46 29.5h17V31H46z',
    lines: 'M20 28.5H6M20 33H9M7 26.5v14M41 38c1 6 10 6 11-1',
  },
  mp5: {
    soft: 'M3 30h14v8l-4 1-6 4H3zM48 29.5h14V37H48zM26 37.5h7l-3 12h-6.5z',
    faint: 'M17 31.5h6v4h-6z',
    solid:
      'M23 28.5h25v9H23zM62 29.5h28a2 2 0 0 1 2 2V35a2 2 0 0 1-2 2H62zM28 24.5h5v4h-5zM40 38h7.5c.3 6 1.8 11 4.5 15l-6.5 2.5C42 51 40.2 45 40 38z',
    dark: 'M51 32h9v1h-9zM51 34.5h9v1h-9z',
    lines: 'M33.5 38.5c.6 3.5 4 4 5.5.5',
  },
  ump45: {
    soft: 'M3 29.5h15v9H12l-5 5H3zM57 30h9v7h-9zM28 38.5h7l-3 11.5h-6.5z',
    faint: 'M18 31h6v4h-6z',
    solid: 'M24 28h33v10H24zM66 31.5h14v3.5H66zM29 24.5h26V27H29zM43 38.5h8V58h-8z',
    dark: 'M28 31h12v2H28zM59 32h5v1h-5zM59 34h5v1h-5z',
    lines: 'M35.5 39c.6 3.5 5 4 7 .5',
  },
  p90: {
    soft: 'M10 31h42l14 3v6l-8 1-4 6H43l-4-6H27l-4 7H10z',
    solid: 'M14 26h52l8 4v4H52l-4-2H14zM74 30h12v3H74zM30 20.5h20v4H30z',
    faint: 'M18 22.5h8V26h-8z',
    dark: 'M18 28h40v1.5H18zM29 36h9v5h-9z',
    lines: 'M46 41.5c1 3.5 6 3.5 7-1',
  },
  bizon: {
    soft: 'M32 38h6.5L35 50h-6zM48 29.5h12V35H48z',
    solid:
      'M26 28h22v9.5H26zM60 30.5h20v2.5H60zM77 29.5h5v4.5h-5zM44 36.5h32a3.5 3.5 0 0 1 0 7H44a3.5 3.5 0 0 1 0-7z',
    dark: 'M48 39.5h26V41H48zM50 31.5h8v1h-8z',
    lines: 'M26 31H7M26 36 7 41V29M39 38.5c.6 3 3 3.5 4 2',
  },
} satisfies Record<string, Drawing>;

/**
 * Marks in `dark` lie on a part of another tone and do not follow it: in `nova` the groove at y 36
 * sits on the `soft` piece from 34 to 39.5, and the two bars of `negev` sit on its box below the
 * body. `nova`, `xm1014` and `sawedOff` use one curve for the guard, started at x 33, 31 and 35.
 * The legs of `m249` and `negev` are relative strokes, so only their `M` points need to move.
 */
export const HEAVY = {
  nova: {
    soft: 'M3 35l20-6h7v7.5l-8 2L8 45.5H3zM52 34h20v5.5H52z',
    solid: 'M30 28.5h22V37H30zM52 29h40v3.5H52zM89 26.5h2V29h-2z',
    dark: 'M55 36h14v1H55zM36 31h9v2.5h-9z',
    lines: 'M33 37.5c.6 4.5 7 4.5 8-.5',
  },
  xm1014: {
    soft: 'M3 33.5 22 29h7v8.5l-6 1.5-3.5 9H14l2-8-9 3.5H3zM54 33.5h18V39H54z',
    solid: 'M29 28h25v9H29zM54 28.5h38V32H54zM89 26h2v2.5h-2zM54 33h34v2H54z',
    dark: 'M36 30.5h11V33H36zM57 36h12v1H57z',
    lines: 'M31 37.5c.6 4.5 7 4.5 8-.5',
  },
  mag7: {
    soft: 'M51 34.5h16V41H51zM26 37.5h9.5L33 55h-8.5z',
    solid: 'M19 26.5h32V37H19zM51 27.5h32v5H51zM80 25h2.5v2.5H80zM26 55.5h8l-.8 6.5H25z',
    dark: 'M54 36.5h10v1H54zM54 38.5h10v1H54zM28 29.5h12v3H28z',
    lines: 'M37 37.5c.6 5.5 9 5.5 10-.5',
  },
  sawedOff: {
    soft: 'M9 42c2-6 8-11 17-12.5h9V37l-7 1.5-7 5.5-5 9H8zM50 34h17v5.5H50z',
    solid: 'M33 28h20v9H33zM53 28.5h34V32H53zM84 26.5h2v2h-2z',
    dark: 'M53 36h11v1H53zM38 30.5h9V33h-9z',
    lines: 'M35 37.5c.6 4.5 7 4.5 8-.5',
  },
  m249: {
    soft: 'M3 30h15v9l-4 1-6 4H3zM56 30h14v7H56zM27 38.5h6.5L30 50h-6zM38 38.5h17V53H38z',
    solid:
      'M18 28.5h38v9.5H18zM70 31.5h20v2.8H70zM86 30.3h6v5h-6zM32 23.5h16v2H36v3h-4zM76 27h2v5h-2z',
    dark: 'M41 42h11v1.5H41zM41 46h11v1.5H41zM22 31h14v2H22z',
    lines: 'M72 36l-4 12M75 36l4 12M33.5 39c.4 2.5 2 3 4 2.5',
  },
  negev: {
    soft: 'M58 30h12v7H58zM30 38.5h6.5L33 50h-6zM41 38.5h16v12a2 2 0 0 1-2 2H43a2 2 0 0 1-2-2z',
    solid:
      'M24 28h34v10H24zM70 31.5h21v2.8H70zM87 30.3h6v5h-6zM34 22.5h18l2 5.5h-3l-1.5-3H37l-1 3h-3z',
    dark: 'M28 31h16v2H28zM44 42h10v1.5H44zM44 45.5h10V47H44z',
    lines: 'M24 30.5H6M24 36 6 41V29M73 36l-4 12M76 36l4 12M36.5 39c.4 2.5 2 3 4 2.5',
  },
} satisfies Record<string, Drawing>;
