import type { ItemRow } from '../table.ts';
import type { Drawing } from './drawing.ts';
import { GLOVES, KNIVES } from './knives.ts';
import { PISTOLS } from './pistols.ts';
import { HEAVY, RIFLES, SMGS } from './rifles.ts';
import { THINGS } from './things.ts';

/** Weapons, knives and grenades by their definition index. */
const BY_DEFINITION: Readonly<Record<number, Drawing>> = {
  1: PISTOLS.deagle,
  2: PISTOLS.berettas,
  3: PISTOLS.fiveSeven,
  4: PISTOLS.glock,
  7: RIFLES.ak,
  8: RIFLES.aug,
  9: RIFLES.awp,
  10: RIFLES.famas,
  11: RIFLES.g3sg1,
  13: RIFLES.galil,
  14: HEAVY.m249,
  16: RIFLES.m4a4,
  17: SMGS.mac10,
  19: SMGS.p90,
  23: SMGS.mp5,
  24: SMGS.ump45,
  25: HEAVY.xm1014,
  26: SMGS.bizon,
  27: HEAVY.mag7,
  28: HEAVY.negev,
  29: HEAVY.sawedOff,
  30: PISTOLS.tec9,
  31: THINGS.zeus,
  32: PISTOLS.p2000,
  33: SMGS.mp7,
  34: SMGS.mp9,
  35: HEAVY.nova,
  36: PISTOLS.p250,
  38: RIFLES.scar20,
  39: RIFLES.sg553,
  40: RIFLES.ssg08,
  42: KNIVES.classic,
  46: THINGS.molotov,
  48: THINGS.molotov,
  49: THINGS.bomb,
  59: KNIVES.classic,
  60: RIFLES.m4a1,
  61: PISTOLS.usp,
  63: PISTOLS.cz75,
  64: PISTOLS.revolver,
  500: KNIVES.bayonet,
  503: KNIVES.classic,
  505: KNIVES.flip,
  506: KNIVES.gut,
  507: KNIVES.karambit,
  508: KNIVES.m9,
  509: KNIVES.huntsman,
  512: KNIVES.falchion,
  514: KNIVES.bowie,
  515: KNIVES.butterfly,
  516: KNIVES.shadowDaggers,
  517: KNIVES.paracord,
  518: KNIVES.survival,
  519: KNIVES.ursus,
  520: KNIVES.navaja,
  521: KNIVES.nomad,
  522: KNIVES.stiletto,
  523: KNIVES.talon,
  525: KNIVES.skeleton,
  526: KNIVES.kukri,
  1201: THINGS.storageUnit,
  5032: GLOVES.wraps,
};

export function drawingOf({ type, definitionIndex, marketName: name }: ItemRow): Drawing {
  // The type is not looked at here: an index in the table wins for whatever row carries it. Index
  // 5032 thus gets the wraps, while a glove with an unlisted index falls through to the plain
  // gloves.
  const own = BY_DEFINITION[definitionIndex];
  if (own) return own;
  switch (type) {
    case 'weapon':
    case 'utility':
      return THINGS.grenade;
    case 'melee':
      return KNIVES.classic;
    case 'glove':
      return GLOVES.gloves;
    case 'sticker':
      return stickerOf(name);
    case 'patch':
      return THINGS.patch;
    case 'graffiti':
      return THINGS.graffiti;
    case 'keychain':
      return THINGS.charm;
    case 'musickit':
      return THINGS.musicKit;
    case 'agent':
      return THINGS.agent;
    case 'case':
      return containerOf(name);
    case 'key':
      return THINGS.key;
    case 'collectible':
      return collectibleOf(name);
    case 'tool':
      return THINGS.tool;
  }
}

/** Stickers of a tournament name it last: "Sticker | ropz (Holo) | Copenhagen 2024". */
function stickerOf(name: string): Drawing {
  const [, subject = '', event] = name.split(' | ');
  // A name of two parts, such as "Sticker | Crown (Foil)", leaves `event` undefined and gets the
  // plain sticker.
  if (!event) return THINGS.sticker;
  // Players write themselves small or in one word; teams are names.
  return /^[a-z0-9]/.test(subject) ? THINGS.autograph : THINGS.team;
}

function containerOf(name: string): Drawing {
  if (name.includes('Souvenir Package')) return THINGS.souvenirPackage;
  // These words match anywhere in the name and with this capitalisation only; a container with
  // none of them is drawn as a crate.
  return /Capsule|Stickers|Pins|Patch Pack|Box/.test(name) ? THINGS.capsule : THINGS.crate;
}

function collectibleOf(name: string): Drawing {
  if (name.endsWith('Pin')) return THINGS.pin;
  if (/Coin|Badge|License/.test(name)) return THINGS.coin;
  // "Trophy" may stand anywhere, but the placings count only as the first word with a space after
  // it. What matches nothing so far ends as a medal.
  return /Trophy|^(?:Champion|Finalist|Semifinalist|Quarterfinalist) /.test(name)
    ? THINGS.trophy
    : THINGS.medal;
}
