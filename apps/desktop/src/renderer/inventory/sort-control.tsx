import { IconButton } from '../kit/button.tsx';
import { Select } from '../kit/fields.tsx';
import type { Order, SortOption } from './sorts.ts';

interface SortControlProps<Sort extends string> {
  label: string;
  options: readonly SortOption<Sort>[];
  order: Order<Sort>;
  onChange: (order: Order<Sort>) => void;
}

export function SortControl<Sort extends string>({
  label,
  options,
  order,
  onChange,
}: SortControlProps<Sort>) {
  const { sort, direction } = order;
  const option = options.find(({ id }) => id === sort);
  if (option === undefined) return null;
  const ascending = direction === 'asc';
  return (
    <fieldset className="sort" aria-label="Sort">
      <Select
        label={label}
        value={sort}
        onChange={(id) => onChange({ ...order, sort: id as Sort })}
      >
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
        onClick={() => onChange({ sort, direction: ascending ? 'desc' : 'asc' })}
      />
    </fieldset>
  );
}
