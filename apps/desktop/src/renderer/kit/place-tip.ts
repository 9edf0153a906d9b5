const GAP = 8;

interface Box {
  left: number;
  top: number;
  bottom: number;
  width: number;
}

export interface TipPlace {
  left: number;
  top: number;
  below: boolean;
}

/** Above the trigger and centred on it, as far as the window has room. */
export function placeTip(
  trigger: Box,
  bubble: { width: number; height: number },
  windowWidth: number,
  rise: number,
): TipPlace {
  const above = trigger.top - rise - bubble.height - GAP;
  const below = above < GAP;
  const centred = trigger.left + trigger.width / 2 - bubble.width / 2;
  return {
    left: Math.min(Math.max(GAP, centred), windowWidth - bubble.width - GAP),
    top: below ? trigger.bottom + GAP : above,
    below,
  };
}
