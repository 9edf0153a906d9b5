import { Button, IconButton } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { useTabIndex } from '../../kit/paged/walk.tsx';
import { useNowUntil } from '../../lib/time/clock.ts';
import { formatCountdown } from '../../work/words.ts';
import {
  CONFIRM_ICON,
  cooldownLine,
  cooldownTip,
  type ListingRow,
  pendingTitle,
  type RepriceState,
  repriceReadyAtOf,
  repriceState,
} from './listing.ts';

function useRepriceState(row: ListingRow): RepriceState {
  return repriceState(row, useNowUntil(repriceReadyAtOf(row)));
}

interface TileRepriceProps {
  row: ListingRow;
  name: string;
  onReprice: (row: ListingRow) => void;
}

/** The pencil of a tile, or the time until Steam takes a new price. Both stage the listing. */
export function TileReprice({ row, name, onReprice }: TileRepriceProps) {
  const state = useRepriceState(row);
  const control = { size: 'sm', tabIndex: useTabIndex(), onClick: () => onReprice(row) } as const;
  const label = `Reprice ${name}`;
  if (state.kind === 'ready') return <IconButton {...control} icon="pencil" label={label} />;
  if (state.kind !== 'cooling-down') return null;
  return (
    <Button
      {...control}
      variant="ghost"
      icon="clock"
      aria-label={label}
      title={cooldownTip(state.leftMs)}
      data-countdown={formatCountdown(state.leftMs)}
    />
  );
}

/** What a change of the listing's price waits for. */
export function RepriceNotes({ row }: { row: ListingRow }) {
  const state = useRepriceState(row);
  if (state.kind === 'awaiting-confirmation') {
    return (
      <Caption tone="accent" icon={CONFIRM_ICON[state.confirmBy]}>
        {pendingTitle(row, state)}
      </Caption>
    );
  }
  if (state.kind !== 'cooling-down') return null;
  return (
    <div title={cooldownTip(state.leftMs)}>
      <Caption icon="clock">{cooldownLine(state.leftMs)}</Caption>
    </div>
  );
}
