import type { CSSProperties } from 'react';
import { formatFloat, wearTier } from '../../lib/words/items.ts';

/** The wear of a tile's item: its tier and its float. */
export function TileWear({ paintWear }: { paintWear: number | null | undefined }) {
  if (paintWear === null || paintWear === undefined) return null;
  const tier = wearTier(paintWear);
  return (
    <>
      {tier && <span className="tier">{tier.code}</span>}
      <span>{formatFloat(paintWear)}</span>
    </>
  );
}

interface WearRangeProps {
  min: number;
  max?: number;
  wide?: boolean;
}

/** Where an item, or a group of them, stands on the scale of wear. */
export function WearRange({ min, max = min, wide = false }: WearRangeProps) {
  const tier = wearTier(min);
  const range = max === min ? formatFloat(min) : `${formatFloat(min)} to ${formatFloat(max)}`;
  const title = `Float ${range}${tier ? ` · ${tier.label}` : ''}`;
  return <WearScale min={min} max={max} wide={wide} title={title} />;
}

/** The same, where the place around it explains it. */
export function WearScale({
  min,
  max = min,
  wide = false,
  title,
}: WearRangeProps & { title?: string }) {
  const tier = wearTier(min);
  return (
    <span className="wear" title={title}>
      <span className="wear-bar" data-wide={wide || undefined}>
        <i style={at(min)} />
        {max !== min && <i className="end" style={at(max)} />}
      </span>
      {tier && <span className="tier">{tier.code}</span>}
      {formatFloat(min)}
    </span>
  );
}

function at(float: number): CSSProperties {
  return { '--at': `${Math.min(100, Math.max(0, float * 100))}%` } as CSSProperties;
}
