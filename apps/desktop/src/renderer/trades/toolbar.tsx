import { Button } from '../kit/button.tsx';
import { Select } from '../kit/fields.tsx';
import { Segmented } from '../kit/toggles.tsx';
import {
  countOf,
  isFiltered,
  offeredChoices,
  type TradeCounts,
  type TradeFilters,
} from './filters.ts';
import { TRADE_FLOW } from './words.ts';

const LISTS = [
  { list: 'origin', label: 'Kind', all: 'All kinds' },
  { list: 'stage', label: 'State', all: 'All states' },
] as const;

interface TradeToolbarProps {
  filters: TradeFilters;
  counts: TradeCounts;
  onChange: (filters: TradeFilters) => void;
}

export function TradeToolbar({ filters, counts, onChange }: TradeToolbarProps) {
  const directions = (['out', 'in'] as const).map((flow) => ({
    id: flow,
    ...TRADE_FLOW[flow],
    count: countOf(counts, { ...filters, flow }),
  }));
  return (
    <div className="toolbar">
      <Segmented
        label="Direction"
        value={filters.flow ?? 'all'}
        options={[{ id: 'all', label: 'All' }, ...directions]}
        onChange={(flow) => onChange({ ...filters, flow: flow === 'all' ? undefined : flow })}
      />
      {LISTS.map(({ list, label, all }) => (
        <Select
          key={list}
          label={label}
          value={filters[list] ?? ''}
          onChange={(value) => onChange({ ...filters, [list]: value || undefined })}
        >
          <option value="">{all}</option>
          {offeredChoices(list, counts, filters).map(({ value, text }) => (
            <option key={value} value={value}>
              {text}
            </option>
          ))}
        </Select>
      ))}
      {isFiltered(filters) && (
        <Button size="sm" variant="ghost" icon="filter" onClick={() => onChange({})}>
          Reset filters
        </Button>
      )}
    </div>
  );
}
