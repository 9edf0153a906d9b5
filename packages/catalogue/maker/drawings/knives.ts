/*
 * Holds the path data for knives and gloves, on the field that `Drawing` describes. Two helpers
 * supply the parts that knives share, so an entry built with them gives only its blade and cuts;
 * knives of another build spell out all their parts. The strings are put together once, when the
 * module loads, and joining works because each piece starts with an absolute `M`.
 */
import { box, circle, type Drawing, ring } from './drawing.ts';

/**
 * Covers x 8 to 34 and y 29.5 to 40. The guard starts at 34 and ends at 37.5, and the blades given
 * to `fixed` start at 38, so a change of length here moves all three.
 */
const GRIP = 'M8 31.5a2 2 0 0 1 2-2h24V40H10a2 2 0 0 1-2-2z';
const GUARD = 'M34 25h3.5v19.5H34z';
/**
 * Four bands as tall as the grip, the last ending at x 29.5; the first is box(13, 29.5, 1.5,
 * 10.5), or "M13 29.5h1.5v10.5h-1.5z".
 */
const WRAPS = [13, 18, 23, 28].map((x) => box(x, 29.5, 1.5, 10.5)).join('');

/** A fixed knife lying with its blade to the right: only blade, and what is cut into it, differ. */
function fixed(blade: string, cut = ''): Drawing {
  return { soft: GRIP, solid: `${blade}${GUARD}`, dark: `${WRAPS}${cut}` };
}

/** A folding knife: its handle is bent, and the blade turns on a pin. */
function folding(blade: string, cut = ''): Drawing {
  // The handle's front edge slants from (38, 28.5) to (41, 39.5), and blades start at x 41 to meet
  // it. The pin sits at 37, so it lies on the handle and not on the blade.
  return {
    soft: 'M6 43c2-6 8-10 16-12l16-2.5 3 11L24 43c-5 1-8 4-12 6-4 1.5-7-2-6-6z',
    solid: blade,
    dark: `${circle(37, 34.5, 1.8)}${cut}`,
  };
}

/**
 * `satisfies` checks each drawing yet keeps the exact keys, so a misspelt knife fails to compile
 * where it is used. The second of the `shadowDaggers` is the first moved by 18 right and 24 down
 * in all three tones; move them together.
 */
export const KNIVES = {
  bayonet: fixed('M38 30.5h42c6 0 10.5 3.5 13 8.5H38z', 'M42 34h36v1.5H42z'),
  m9: fixed(
    'M38 28.5h34l7 4.5 13 5.5-5 3H38z',
    `${box(43, 32, 26, 1.5)}M46 28.5l2 2.5 2-2.5zM52 28.5l2 2.5 2-2.5zM58 28.5l2 2.5 2-2.5z`,
  ),
  classic: fixed('M38 30h46l8 5-8 5H38z', 'M42 34.3h42v1.4H42z'),
  huntsman: fixed('M38 28.5h40l13 11-4 2.5H38z', 'M38 34h44l3 2.5H38z'),
  bowie: fixed('M38 27.5h31c4 0 4 4.5 9 5l14 2.5c-3 6-9 8.5-17 8.5H38z', box(42, 31, 26, 1.5)),
  gut: fixed('M38 28h28l3 4.5 4-4c8 0 15 5 18 11-5 3-9 3.5-14 3.5H38z', 'M42 38.5h40V40H42z'),
  paracord: fixed('M38 29.5h37c8 0 13 5 16 11H38z', `${circle(44, 35, 1.6)}M50 36.5h32V38H50z`),
  survival: fixed(
    'M38 28h42l10 6-7 8H38z',
    `${circle(45, 35, 2)}${circle(52, 35, 2)}${circle(59, 35, 2)}`,
  ),
  nomad: fixed('M38 30l32-2c9 0 16 5 21 11-8 3.5-16 4-26 3.5L38 40.5z', 'M44 34l28-1v1.5L44 35.5z'),
  kukri: fixed(
    'M38 31l24 1c8-4 17-3 25 2 4 3 5 8 3 12-11 0-17-6-27-7l-25 1z',
    'M44 34.5h18V36H44z',
  ),
  skeleton: {
    soft: 'M7 30h29v10H14c-5 0-8-4-7-10z',
    solid: 'M38 29.5h37c8 0 13 4.5 17 10.5H38z',
    dark: `${circle(14, 35, 3)}${circle(23, 35, 3)}${circle(31, 35, 2.2)}M44 33h34v1.5H44z`,
  },
  flip: folding('M41 29.5 70 24c8-.5 15 3 20 9-14 4-31 6.5-47 6.5z', 'M48 31.5l24-4v1.5l-24 4z'),
  falchion: folding('M41 29 66 22c10-1 20 5 24 17-12-6-30-4-47 0z', 'M48 31l22-5v1.5l-22 5z'),
  ursus: folding('M41 28.5 78 21l13 9-3 4-45 5.5z', 'M46 33l40-5.5V29L46 34.5z'),
  navaja: folding('M41 30.5 66 23c9-2 17-1 25 3-8 6-30 11.5-48 13z'),
  stiletto: folding('M41 30 92 21.5c-8 7-28 14-49 17.5z', 'M46 33l36-8.5L46 34.5z'),
  butterfly: {
    solid: `M43.5 35.5 79 11.5c6.5-1.5 9.5 1 7.5 6.5C80 29.5 66 38 50.5 44z${circle(46.5, 41.5, 2.6)}`,
    soft: 'M44 44 6.5 49.5a2 2 0 0 0-1.5 2.3l.5 3a2 2 0 0 0 2.3 1.7L45 51zM42 46l-11 20a2 2 0 0 0 .8 2.6l3.5 1.8a2 2 0 0 0 2.6-.8L48.5 49z',
    dark: 'M53 33.5 78 16.5l1 1.5-25 17z',
  },
  karambit: {
    solid: 'M49 19C69 13.5 88 27 88.5 55 79.5 41 68 36 54.5 37.5z',
    soft: `M48 19.8 53.3 38C45.5 40.8 39.5 45.5 35 51.5L24 43.5C30 34 38.5 25.5 48 19.8z${ring(23.5, 53, 9.5, 5.5)}`,
    dark: 'M35.5 37.5l1.8-1.8 6 6.8-1.8 1.5zM41 32l1.9-1.5 5.2 7.6-2 1z',
  },
  talon: {
    solid: 'M46 21C62 9 84 16 92 42 80 31 68 31 55 38z',
    soft: `M45 21.5 54 38.5c-8 3-14 8-19 14L23 44c6-9 13-17 22-22.5z${ring(22.5, 53, 9, 5)}`,
    dark: 'M33 39l2-2 7 7-2 1.7zM39.5 32l2-1.7 6 8-2 1.3z',
  },
  shadowDaggers: {
    soft: `${box(9, 14, 8, 22, 3)}${box(27, 38, 8, 22, 3)}`,
    solid: 'M17 21h10l4-5 31 9-31 9-4-5H17zM35 45h10l4-5 31 9-31 9-4-5H35z',
    dark: 'M32 24.5h20V26H32zM50 48.5h20V50H50z',
  },
} satisfies Record<string, Drawing>;

/**
 * Fingers reach below the top of the palm, so no gap shows between them. A corner may be at most
 * half the width of its box: 7 wide with 3.5 leaves a straight edge of 0, and more would write
 * "h--", which is no valid path.
 */
export const GLOVES = {
  gloves: {
    solid: `${box(33, 17, 7.5, 24, 3.7)}${box(41.5, 12, 7.5, 28, 3.7)}${box(50, 13.5, 7.5, 27, 3.7)}${box(58.5, 19, 7, 22, 3.5)}M33 34h32.5v9c0 6-4 11-9 11H43c-5 0-10-5-10-11zM33.5 48 22 38.5c-3-2.8.5-7.3 4-5L37 41z`,
    soft: 'M39 55.5h22V61a2 2 0 0 1-2 2H41a2 2 0 0 1-2-2z',
    dark: 'M39 42.5h21V44H39zM41 46.5h17V48H41z',
  },
  wraps: {
    soft: `${box(33, 17, 7.5, 14, 3.7)}${box(41.5, 12, 7.5, 18, 3.7)}${box(50, 13.5, 7.5, 17, 3.7)}${box(58.5, 19, 7, 12, 3.5)}M33.5 48 22 38.5c-3-2.8.5-7.3 4-5L37 41z`,
    solid: 'M33 28h32.5v15c0 6-4 11-4.5 20H39c0-9-6-14-6-20z',
    dark: 'M33 33l32.5 4v1.5L33 34.5zM33 39l32.5 4-.5 1.5L33 40.5zM34.5 46l28.5 3.5-.8 1.5-27-3.4zM38 53l23 2.8v1.5L38.5 54.5z',
  },
} satisfies Record<string, Drawing>;
