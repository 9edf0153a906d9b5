import { IconButton } from '../kit/button.tsx';
import { Select } from '../kit/fields.tsx';
import type { SortOption } from './sorts.ts';
import type { Direction } from './view-props.ts';

interface SortControlProps<Id extends string> {
  label: string;
  options: readonly SortOption<Id>[];
  value: Id;
  direction: Direction;
  onSort: (id: Id) => void;
  onDirection: (direction: Direction) => void;
}

export function SortControl<Id extends string>({
  label,
  options,
  value,
  direction,
  onSort,
  onDirection,
}: SortControlProps<Id>) {
  const option = options.find(({ id }) => id === value);
  if (option === undefined) return null;
  const ascending = direction === 'asc';
  return (
    <div className="sort">
      <Select label={label} value={value} onChange={(id) => onSort(id as Id)}>
        {options.map(({ id, label: name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </Select>
      <IconButton
        icon={ascending ? 'arrow-up' : 'arrow-down'}
        label={
          ascending
            ? `Ascending, ${option.asc}. Switch to descending`
            : `Descending, ${option.desc}. Switch to ascending`
        }
        title={`${option.label}, ${option[direction]}`}
        onClick={() => onDirection(ascending ? 'desc' : 'asc')}
      />
    </div>
  );
}
