export interface SortOption<Id extends string> {
  id: Id;
  label: string;
  asc: string;
  desc: string;
}

type Direction = 'asc' | 'desc';

/** How a list is ordered just now. */
export interface Order<Sort extends string> {
  sort: Sort;
  direction: Direction;
}

export type GroupSort = 'name' | 'count';
export type TileSort = 'name' | 'price' | 'float' | 'seen';

export const GROUP_SORTS: readonly SortOption<GroupSort>[] = [
  { id: 'name', label: 'Name', asc: 'A to Z', desc: 'Z to A' },
  { id: 'count', label: 'Item count', asc: 'fewest first', desc: 'most first' },
];

export const TILE_SORTS: readonly SortOption<TileSort>[] = [
  { id: 'name', label: 'Name', asc: 'A to Z', desc: 'Z to A' },
  { id: 'price', label: 'Price', asc: 'lowest first', desc: 'highest first' },
  { id: 'float', label: 'Float', asc: 'lowest first', desc: 'highest first' },
  { id: 'seen', label: 'Detected', asc: 'oldest first', desc: 'newest first' },
];
