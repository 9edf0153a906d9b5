import { box, circle, type Drawing, ring } from './drawing.ts';

const STAR = 'M48 20l4.3 9 9.7 1.3-7 6.9 1.7 9.8-8.7-4.7-8.7 4.7 1.7-9.8-7-6.9 9.7-1.3z';

export const THINGS = {
  sticker: {
    soft: 'M26 12h44a5 5 0 0 1 5 5v26L58 60H26a5 5 0 0 1-5-5V17a5 5 0 0 1 5-5z',
    solid: 'M75 43 58 60V48a5 5 0 0 1 5-5z',
    dark: STAR,
  },
  autograph: {
    soft: 'M26 12h44a5 5 0 0 1 5 5v26L58 60H26a5 5 0 0 1-5-5V17a5 5 0 0 1 5-5z',
    solid: 'M75 43 58 60V48a5 5 0 0 1 5-5z',
    lines: 'M29 40c6-18 14-20 12-10s-9 14-5 12 8-9 11-9-1 7 3 6 4-6 8-6M30 48h20',
  },
  team: {
    soft: 'M48 9l24 8v18c0 14-9.5 22.5-24 28-14.5-5.5-24-14-24-28V17z',
    solid: 'M48 16l17 5.7V35c0 10-6.5 16-17 20.3z',
    dark: 'M38 31h20v5H38z',
  },
  patch: {
    soft: 'M35 10h26l15 15v22L61 62H35L20 47V25z',
    solid: 'M37 15h22l12 12v18L59 57H37L25 45V27z',
    dark: 'M48 24l10 17H38z',
  },
  charm: {
    solid: `${circle(48, 46, 15)}M38 33l-2-9 8 5zM58 33l2-9-8 5z`,
    dark: `${circle(42.5, 44, 2.2)}${circle(53.5, 44, 2.2)}M42 51h12l-2 3h-8z`,
    lines: `${circle(48, 11, 5)}M48 16v5M48 21a3 3 0 1 0 0 7`,
  },
  graffiti: {
    soft: box(36, 26, 24, 38, 4),
    solid: 'M36 30c0-6 5-8 12-8s12 2 12 8zM43 14h10v8H43zM36 38h24v14H36z',
    faint: `${circle(66, 13, 2.5)}${circle(72, 9, 3)}${circle(73, 17, 2.2)}${circle(79, 13, 2.5)}`,
    dark: 'M48 40l5 5-5 5-5-5z',
  },
  musicKit: {
    soft: box(16, 18, 64, 40, 4),
    solid: `${box(22, 24, 52, 20, 2)}M30 58l4-9h28l4 9z`,
    dark: `${circle(36, 34, 6)}${circle(60, 34, 6)}${box(44, 31, 8, 6)}`,
  },
  agent: {
    soft: 'M20 64c1-13 9-19 20-20h16c11 1 19 7 20 20z',
    solid: 'M34 25c0-10 6-16 14-16s14 6 14 16v6c0 9-6 15-14 15s-14-6-14-15z',
    dark: 'M34 24h28v8H51l-3-2.5-3 2.5H34zM40 53h16v11H40z',
  },
  crate: {
    soft: 'M19 17h58l6 10H13z',
    solid: 'M13 28.5h70V56a2 2 0 0 1-2 2H15a2 2 0 0 1-2-2z',
    dark: 'M13 35h28v1.5H13zM55 35h28v1.5H55zM25 28.5h1.5V58H25zM69.5 28.5H71V58h-1.5zM41.5 31h13v11h-13z',
  },
  capsule: {
    soft: 'M30 12h36l6 7v36l-6 7H30l-6-7V19z',
    solid: 'M24 27h48v20H24z',
    dark: 'M48 29.5l2.5 5 5.5.8-4 4 1 5.7-5-2.7-5 2.7 1-5.7-4-4 5.5-.8zM33 15h30v2H33zM33 57h30v2H33z',
  },
  souvenirPackage: {
    soft: 'M14 28h68v28a3 3 0 0 1-3 3H17a3 3 0 0 1-3-3z',
    solid:
      'M11 21h74v8H11zM43 21h10v38H43zM48 20c-5-10-17-11-16-4 .5 3 6 4 16 4 10 0 15.5-1 16-4 1-7-11-6-16 4z',
  },
  key: {
    solid: 'M44 32h42v7h-5v8h-6v-8h-5v6h-6v-6H44z',
    soft: ring(28, 36, 18, 8),
  },
  pin: {
    soft: circle(48, 36, 26),
    solid: circle(48, 36, 19),
    dark: 'M36 41 48 26l12 15-4.5 4L48 35.5 40.5 45z',
  },
  coin: {
    soft: circle(48, 36, 27),
    solid: circle(48, 36, 21),
    dark: 'M48 22l4.3 9 9.7 1.3-7 6.9 1.7 9.8-8.7-4.7-8.7 4.7 1.7-9.8-7-6.9 9.7-1.3z',
  },
  medal: {
    soft: 'M30 8h13l7 20-9 4zM66 8H53l-7 20 9 4z',
    solid: circle(48, 45, 18),
    dark: 'M48 33.5l3.5 7 7.5 1-5.5 5.5 1.3 7.7-6.8-3.6-6.8 3.6 1.3-7.7-5.5-5.5 7.5-1z',
  },
  trophy: {
    solid: 'M32 10h32v16c0 11-7 18-16 18s-16-7-16-18z',
    soft: 'M44 43h8l1.5 9h-11zM34 53h28v8H34z',
    lines: 'M32 15H21c0 12 4 18 12 19M64 15h11c0 12-4 18-12 19',
  },
  storageUnit: {
    solid: 'M18 14h60a3 3 0 0 1 3 3v10H15V17a3 3 0 0 1 3-3z',
    soft: 'M15 28.5h66V42H15zM15 43.5h66V56a3 3 0 0 1-3 3H18a3 3 0 0 1-3-3z',
    dark: 'M41 19.5h14V22H41zM41 33.5h14V36H41zM41 49h14v2.5H41z',
  },
  tool: {
    solid: 'M12 28 26 14h56a3 3 0 0 1 3 3v36a3 3 0 0 1-3 3H26L12 42z',
    dark: `${circle(25, 35, 4)}M38 27h38v3H38zM38 35h38v3H38zM38 43h24v3H38z`,
  },
  grenade: {
    solid: 'M34 26h28v30a6 6 0 0 1-6 6H40a6 6 0 0 1-6-6z',
    soft: 'M40 16h16v9H40zM57 12h7l6 26-5 2z',
    dark: 'M34 34h28v2H34zM34 50h28v2H34z',
    lines: circle(36, 14, 5),
  },
  molotov: {
    solid: 'M38 34c0-5 5-6 5-12v-4h10v4c0 6 5 7 5 12v26a4 4 0 0 1-4 4H42a4 4 0 0 1-4-4z',
    soft: 'M48 4c6 5 7 9 4 13h-8c-3-4 2-7 4-13z',
    dark: 'M38 42h20v12H38z',
  },
  zeus: {
    solid: 'M20 24h44l4 4v9H20zM68 27h7v3h-7zM68 33h7v3h-7z',
    soft: 'M22 38h18l-4 22a2 2 0 0 1-2 1.6H21a2 2 0 0 1-2-2.3z',
    dark: 'M50 26l-8 6h6l-3 4 9-5.5h-6z',
    lines: 'M41 38.5c1 9 12 9 13-1',
  },
  bomb: {
    soft: box(18, 22, 60, 34, 3),
    solid: `${box(24, 16, 10, 44, 2)}${box(38, 16, 10, 44, 2)}${box(52, 26, 21, 22, 2)}`,
    dark: 'M55 29h15v6H55zM55 38h4v3h-4zM60.5 38h4v3h-4zM66 38h4v3h-4zM55 43h4v3h-4zM60.5 43h4v3h-4zM66 43h4v3h-4z',
  },
} satisfies Record<string, Drawing>;
