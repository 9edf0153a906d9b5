import { withoutWear } from '../../lib/words/items.ts';

interface ItemNameProps {
  name: string;
  /** Nothing beside the name tells the wear. */
  withWear?: boolean;
}

/** An item's name on one line. Too long, it is cut before its phase, which decides the price. */
export function ItemName({ name, withWear = false }: ItemNameProps) {
  const shown = withWear ? name : withoutWear(name);
  const phaseAt = shown.lastIndexOf(' — ');
  return (
    <span className="item-name" title={name}>
      <span className="cut">{phaseAt < 0 ? shown : shown.slice(0, phaseAt)}</span>
      {phaseAt >= 0 && <span className="phase">{shown.slice(phaseAt)}</span>}
    </span>
  );
}
