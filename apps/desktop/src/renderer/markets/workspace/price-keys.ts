import type { KeyboardEvent } from 'react';

const ROWS_BY_KEY: Record<string, number> = { ArrowUp: -1, ArrowDown: 1, PageUp: -8, PageDown: 8 };

const fieldsOf = (row: Element) => [...row.querySelectorAll('input')];

/** Leads from the price of a row to that of another, past all the controls that lie between them. */
export function walkPrices(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget: list } = event;
  const by = ROWS_BY_KEY[key];
  if (by === undefined || !(target instanceof HTMLInputElement)) return;
  event.preventDefault();
  // A row whose strategy sets the price has no fields.
  const rows = [...list.children].map(fieldsOf).filter((fields) => fields.length > 0);
  const from = rows.findIndex((fields) => fields.includes(target));
  const to = rows[Math.max(0, Math.min(rows.length - 1, from + by))];
  const field = to?.[rows[from]?.indexOf(target) ?? 0];
  field?.focus();
  field?.select();
}
