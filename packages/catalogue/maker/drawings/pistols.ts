/*
 * Holds the path data for pistols. Most entries spread a common frame, which brings the `soft` and
 * `lines` parts, and add a slide as `solid` with its cuts as `dark`; the others write out each
 * part. As the spread comes first, a `soft` or `lines` written after it would replace the shared
 * one whole.
 */
import { box, type Drawing } from './drawing.ts';

/** Frame, grip and trigger guard, which most pistols share; `x` is where the grip begins. */
function frame(x: number, muzzle: number): Pick<Drawing, 'soft' | 'lines'> {
  // Everything moves with `x` but the front end of the rail, which is the fixed `muzzle`. For
  // frame(22, 74) the rail runs from 23 to 74 and the guard from 43 to 56.3. `muzzle` has to lie
  // beyond x + 24, where the rail's lower edge turns back.
  return {
    soft:
      `M${x + 1} 33.5H${muzzle}v3.8H${x + 24}L${x + 20.5} 39H${x + 2}z` +
      `M${x + 0.5} 40h17.2l-3.9 20.5a2 2 0 0 1-2 1.5H${x - 2.5}a1.5 1.5 0 0 1-1.4-1.9z`,
    lines: `M${x + 21} 40.5v3.3a3.5 3.5 0 0 0 3.5 3.5h6.3a3.5 3.5 0 0 0 3.5-3.5V38M${x + 27.5} 38.5c.3 2.3-.2 4-1.5 5.5`,
  };
}

function serrations(x: number): string {
  // Three cuts 3.5 apart: 26 gives bars at 26, 29.5 and 33.
  return [0, 3.5, 7].map((step) => box(x + step, 23.5, 1.5, 6.5)).join('');
}

/**
 * Calls to `serrations` pass the frame's `x` plus 4, as 26 for 22 in `glock`, so both numbers move
 * together. In `usp`, the `faint` box fills the gap from the slide's end at 56 to the front piece
 * at 61.
 */
export const PISTOLS = {
  glock: {
    ...frame(22, 74),
    solid: 'M21 21h52a2 2 0 0 1 2 2v9.5H21z',
    dark: `${serrations(26)}M50 23h12v4H50z`,
  },
  deagle: {
    ...frame(15, 78),
    solid: 'M14 20.5h58l7 3.5v8.5H14zM10 19l4 1.5V27l-3-1.5z',
    dark: `${serrations(19)}M44 23.5h32V25H44z`,
  },
  usp: {
    ...frame(13, 55),
    solid:
      'M13 22h41a2 2 0 0 1 2 2v8.5H13zM61 23.5h28.5A1.5 1.5 0 0 1 91 25v6a1.5 1.5 0 0 1-1.5 1.5H61z',
    faint: box(56, 25.5, 5, 5),
    dark: serrations(17),
  },
  p2000: {
    ...frame(24, 71),
    solid: 'M23 22.5 25 21h44a2 2 0 0 1 2 2v9.5H23z',
    dark: `${serrations(28)}M52 21h10v3H52z`,
  },
  p250: {
    ...frame(25, 70),
    solid: 'M24 23.5a3 3 0 0 1 3-3h38l6 4v8H24z',
    dark: `${serrations(29)}M48 23h9v3.5h-9z`,
  },
  fiveSeven: {
    ...frame(18, 77),
    solid: 'M17 23.5 21 20h55a2 2 0 0 1 2 2v10.5H17z',
    dark: `${serrations(22)}M42 22.5h34V24H42zM42 26h34v1H42z`,
  },
  cz75: {
    ...frame(20, 74),
    solid: 'M19 22.5h53l3 2v7H19zM17 20.5l4 2v3h-4zM62 38.5h7.5l2 15.5H64z',
    dark: `${serrations(24)}M48 23.5h12V27H48z`,
  },
  tec9: {
    soft: 'M14 37h18l-3 20a2 2 0 0 1-2 1.6H15a2 2 0 0 1-2-2.2zM44 37h9l-1 24h-7.5z',
    solid: 'M11 24h48v12H11zM20 20.5h5V24h-5z',
    faint: 'M59 26.5h28v6.5H59z',
    dark: 'M63 28h2.5v3.5H63zM69 28h2.5v3.5H69zM75 28h2.5v3.5H75zM81 28h2.5v3.5H81zM30 27h16v3H30z',
    lines: 'M33 37.5c0 8 10 8 10.5 0',
  },
  revolver: {
    soft: 'M17 31c-6 4-9 13-9 24a3 3 0 0 0 3 3h8c3 0 4-2 4.5-5L27 40h14v-9z',
    solid: 'M22 24h66v7H46v4H22zM17 20l6 4v6h-6zM84 21h4v3h-4z',
    faint: 'M30 24.5h15a2 2 0 0 1 2 2V38a2 2 0 0 1-2 2H30a2 2 0 0 1-2-2V26.5a2 2 0 0 1 2-2z',
    dark: 'M31 28h13v1.5H31zM31 34h13v1.5H31zM50 26.5h34V28H50z',
    lines: 'M29 41c1 9 13 9 13.5-.5M35 41c.5 2 0 4-1 5',
  },
  berettas: {
    solid: 'M12 13h38a2 2 0 0 1 2 2v7H12zM38 35h44a2 2 0 0 1 2 2v8H38z',
    soft: 'M13 23h38v3H31l-2 2H14zM13 28.5h13l-3 16a2 2 0 0 1-2 1.5H11a1.5 1.5 0 0 1-1.5-1.8zM39 46h44v3.5H60L57.5 51H40zM39 52h14.5l-3 14.5a2 2 0 0 1-2 1.5H37a1.5 1.5 0 0 1-1.5-1.8z',
    dark: 'M16 15h1.5v5H16zM19 15h1.5v5H19zM22 15h1.5v5H22zM42 37.5h1.5v5.5H42zM45.5 37.5H47V43h-1.5zM49 37.5h1.5V43H49z',
    lines: 'M29 28.5c0 7 10 7 10.5-1.5M57 51.5c0 7.5 10.5 7.5 11-1.5',
  },
} satisfies Record<string, Drawing>;
