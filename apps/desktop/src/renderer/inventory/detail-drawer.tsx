import { useEffect, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { type AccountCard, ownerName } from '../accounts/account-card.ts';
import { WearRange } from '../kit/items/wear.tsx';
import { Drawer } from '../kit/overlays.tsx';
import { Empty } from '../kit/panels.tsx';
import { DetailView } from '../kit/record/detail-view.tsx';
import { Thumbnail } from '../kit/thumbnail.tsx';
import { invoke } from '../lib/engine.ts';
import type { HoldingRow } from './holding.ts';
import { InspectorKind } from './inspector/item.tsx';
import { placeOf } from './inspector/place.tsx';
import { itemName } from './units.ts';

interface DetailDrawerProps {
  row: HoldingRow;
  accounts: readonly AccountCard[];
  units: readonly StorageUnitRow[];
  onClose: () => void;
}

/** Everything the record holds of one item. */
export function DetailDrawer({ row, accounts, units, onClose }: DetailDrawerProps) {
  const [stored, setStored] = useState<unknown>();
  const { accountId, localId, rarity, collection, paintWear } = row;
  useEffect(() => {
    let open = true;
    invoke({ type: 'inventory.detail', accountId, id: localId })
      .catch(() => null)
      .then((answer) => open && setStored(answer ?? row));
    return () => {
      open = false;
    };
  }, [accountId, localId, row]);
  return (
    <Drawer
      open
      icon="package"
      title={itemName(row, units)}
      subtitle={`${ownerName(row, accounts)} · ${placeOf(row, units)}`}
      onClose={onClose}
    >
      <div className="detail-hero">
        <Thumbnail url={row.imageUrl} name={row.name} size={72} />
        <div>
          <div className="inspector-title">{row.name}</div>
          <InspectorKind rarity={rarity} collection={collection} />
          {paintWear !== null && <WearRange min={paintWear} wide />}
        </div>
      </div>
      {stored === undefined ? (
        <Empty icon="loader" title="Reading the item…" />
      ) : (
        <DetailView data={stored} />
      )}
    </Drawer>
  );
}
