import { useMemo } from 'react';
import { ItemsView } from '../items/items-view.tsx';
import { stagedUnits } from '../markets/workspace/staged-units.ts';
import type { Desk } from './desk.ts';
import type { DeskState, ViewScope } from './desk-state.ts';
import type { Workspaces } from './use-workspaces.ts';

interface ItemsSectionProps {
  desk: Desk;
  state: DeskState;
  view: ViewScope;
  workspaces: Workspaces;
}

export function ItemsSection({ desk, state: { itemView }, view, workspaces }: ItemsSectionProps) {
  const listing = workspaces.listing.state.rows;
  const reprice = workspaces.reprice.state.rows;
  const staged = useMemo(
    () => stagedUnits([...listing, ...reprice], view.accounts, new Date().toISOString()),
    [listing, reprice, view.accounts],
  );
  return (
    <ItemsView
      name={itemView.name}
      chips={itemView.chips}
      accountIds={view.accountIds}
      onOpen={(name) => desk.changeItemView({ name })}
      onBrowse={(chips) => desk.changeItemView({ name: null, from: null, chips })}
      back={desk.backFromItems()}
      staged={staged}
    />
  );
}
