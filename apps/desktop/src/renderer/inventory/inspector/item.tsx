import { type CSSProperties, type ReactNode, useState } from 'react';
import { resizedImageUrl } from '#shared/images.ts';
import { Icon } from '../../kit/icon.tsx';
import { WearScale } from '../../kit/items/wear.tsx';
import { Badge } from '../../kit/marks.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { Tip } from '../../kit/tip.tsx';
import { readLocal, writeLocal } from '../../lib/local-storage.ts';
import { formatFloat, realToNorm, wearTier } from '../../lib/words/items.ts';
import type { HoldingRow } from '../holding.ts';

const PREVIEW_KEY = 'kestrova.inventory.preview';

interface InspectorHeroProps
  extends Pick<HoldingRow, 'name' | 'imageUrl' | 'rarity' | 'collection'> {
  /** Given where more than one account is in view. */
  account?: string;
  /** Stands in the name's place; the name then follows as a quiet line. */
  heading?: ReactNode;
  beneath?: ReactNode;
}

/** The item with its picture, large or small as the trader last wanted it. */
export function InspectorHero({
  name,
  imageUrl,
  rarity,
  collection,
  account,
  heading,
  beneath,
}: InspectorHeroProps) {
  const [expanded, setExpanded] = useState(() => readLocal(PREVIEW_KEY) !== 'collapsed');
  function toggle(): void {
    writeLocal(PREVIEW_KEY, expanded ? 'collapsed' : 'expanded');
    setExpanded(!expanded);
  }
  return (
    <section className="hero" data-collapsed={!expanded || undefined}>
      <button
        type="button"
        className="inspector-picture"
        aria-label={expanded ? 'Collapse item preview' : 'Expand item preview'}
        title={expanded ? 'Collapse preview' : 'Expand preview'}
        onClick={toggle}
      >
        <Thumbnail
          url={resizedImageUrl(imageUrl, 512) ?? imageUrl}
          standIn={imageUrl}
          name={name}
          fill
        />
        <Icon name={expanded ? 'chevron-up' : 'chevron-down'} size={14} />
      </button>
      {beneath}
      <div>
        {heading ?? <div className="inspector-title">{name}</div>}
        {heading && <div className="hint">{name}</div>}
        <InspectorKind rarity={rarity} collection={collection} />
        {account && <div className="hint">{account}</div>}
      </div>
    </section>
  );
}

export function InspectorKind({ rarity, collection }: Pick<HoldingRow, 'rarity' | 'collection'>) {
  if (!rarity && !collection) return null;
  return (
    <div className="hint">
      {rarity && (
        <span className="rarity-name" style={{ '--rarity': rarity.colour } as CSSProperties}>
          {rarity.name}
        </span>
      )}
      {rarity && collection && ' · '}
      {collection?.name}
    </div>
  );
}

export function InspectorBusy({ several }: { several: boolean }) {
  return (
    <Badge
      icon="hourglass"
      title={`An open command already names ${several ? 'one of these items' : 'this item'}. Its actions return when the work leaves the panel.`}
    >
      Busy
    </Badge>
  );
}

type WearFields = Pick<HoldingRow, 'paintWear' | 'paintSeed' | 'minFloat' | 'maxFloat'>;

/** The item's place on the scale of wear, and on that of its own skin. */
export function InspectorWear({ row }: { row: WearFields }) {
  const { paintWear, paintSeed } = row;
  if (paintWear === null) return null;
  return (
    <Tip
      wide
      content={wearFacts(row).map((line) => (
        <span key={line} className="line">
          {line}
        </span>
      ))}
    >
      <span className="facts-line">
        <WearScale min={paintWear} />
        {paintSeed !== null && <span className="end">pattern {paintSeed}</span>}
      </span>
    </Tip>
  );
}

export function wearFacts({ paintWear, paintSeed, minFloat, maxFloat }: WearFields): string[] {
  const norm = realToNorm(paintWear, { minFloat, maxFloat });
  const tier = wearTier(paintWear);
  return [
    ...(tier ? [tier.label] : []),
    `Float ${formatFloat(paintWear)}`,
    ...(norm === null
      ? []
      : [
          `Norm float ${formatFloat(norm)}, its place in this skin's own range of ${minFloat} to ${maxFloat}`,
        ]),
    ...(paintSeed === null ? [] : [`Pattern ${paintSeed}`]),
  ];
}
