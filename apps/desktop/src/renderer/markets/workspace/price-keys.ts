import type { KeyboardEvent } from 'react';

const ROWS_BY_KEY: Record<string, number> = { ArrowUp: -1, ArrowDown: 1, PageUp: -8, PageDown: 8 };

/** The side of a row's price that was typed. The other one follows from it. */
const TYPED_PRICE = '.input:not([data-derived]) input';

/** What is typed next replaces the figure: 85 in front of 900 would be a price as well. */
function enter(field: HTMLInputElement | null | undefined): boolean {
  field?.focus();
  field?.select();
  return field != null;
}

/** Takes the keyboard to the price of a row; false for one that has none. */
export function enterPrice(row: Element | null | undefined): boolean {
  return enter(row?.querySelector<HTMLInputElement>(TYPED_PRICE));
}

const fieldsOf = (row: Element) => [...row.querySelectorAll('input')];

/** Leads from the price of a row to that of another, past all the controls that lie between them. */
export function walkPrices(event: KeyboardEvent<HTMLElement>): void {
  const { key, target } = event;
  const by = ROWS_BY_KEY[key];
  const row = target instanceof HTMLInputElement && target.closest('li');
  if (by === undefined || !row) return;
  event.preventDefault();
  const onward = by < 0 ? 'previousElementSibling' : 'nextElementSibling';
  let fields = fieldsOf(row);
  const at = fields.indexOf(target);
  let left = Math.abs(by);
  // A row that is not drawn yet ends the way: the next price behind it may be hundreds of rows off.
  for (let next = row[onward]; left > 0 && next?.hasChildNodes(); next = next[onward]) {
    const found = fieldsOf(next);
    // A row whose strategy sets the price has no fields.
    if (found.length === 0) continue;
    fields = found;
    left -= 1;
  }
  enter(fields[at]);
}
