import type { Accessory, AppliedValue } from '#shared/answers/accessories.ts';
import { formatFigure } from '../../lib/money/format.ts';

/** Patches and charms cannot be scraped. */
export function isScrapable({ kind, family }: Accessory): boolean {
  return kind === 'sticker-slot' && family !== 'patch';
}

/** How much of a sticker is gone, in whole percent; any scrape at all counts as one. */
export function scrapedPercent(accessory: Accessory): number {
  const { wear } = accessory;
  if (!isScrapable(accessory) || wear === null || !(wear > 0)) return 0;
  return Math.min(100, Math.max(1, Math.round(wear * 100)));
}

export function accessoryName({ name, kind, kitId }: Accessory): string {
  return name ?? `${kind === 'charm-slot' ? 'Charm' : 'Sticker or patch'} ${kitId}`;
}

export function accessoryFacts(accessory: Accessory): string[] {
  const { kind, pattern, referencePrice } = accessory;
  const facts: string[] = [];
  if (isScrapable(accessory)) {
    const percent = scrapedPercent(accessory);
    facts.push(percent === 0 ? 'Not scraped' : `${percent}% scraped`);
  }
  if (kind === 'charm-slot' && pattern !== null) facts.push(`Pattern ${pattern}`);
  if (referencePrice) {
    const figure = formatFigure(referencePrice.figure);
    facts.push(
      referencePrice.basis === 'bid-only'
        ? `Not listed on Steam, bid ${figure}`
        : `Reference price ${figure}`,
    );
  }
  return facts;
}

export function describeAccessory(accessory: Accessory): string {
  return [accessoryName(accessory), ...accessoryFacts(accessory)].join(', ');
}

function share(percent: number): string {
  return `${Number(percent.toFixed(2))}%`;
}

export function appliedValueLines({ stickers, charm, unpriced }: AppliedValue): string[] {
  const lines: string[] = [];
  if (stickers) {
    const what = stickers.same
      ? 'Stickers (4 same)'
      : stickers.count === 1
        ? 'Sticker'
        : 'Stickers';
    lines.push(`${what} ${share(stickers.percent)} of ${formatFigure(stickers.reference)}`);
  }
  if (charm) lines.push(`Charm ${share(charm.percent)} of ${formatFigure(charm.reference)}`);
  if (unpriced > 0) lines.push(`${unpriced} unpriced`);
  return lines;
}

export function appliedValueLabel({ added }: AppliedValue): string {
  return `+ ${formatFigure(added)}`;
}
