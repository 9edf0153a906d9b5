/*
 * Shows a form for the price, quantity and filters of one order and hands finished terms to its
 * owner. What is typed lives in local state and is judged afresh on each render, against the
 * filters as they were on opening and the row and account facts as they are now. That verdict
 * decides the status line, the warnings and whether saving is possible. Sending and closing belong
 * to the owner, which reports progress back through `sending`.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/button.tsx';
import { Field } from '../../kit/fields.tsx';
import { bringIntoSight } from '../../kit/into-sight.ts';
import { Caption } from '../../kit/marks.tsx';
import { formatUsd } from '../../lib/money/format.ts';
import { dollars } from '../workspace/pricing.ts';
import { draftFromFilters } from './draft.ts';
import { BuyOrderFilterFields } from './filter-fields.tsx';
import { type BuyOrderBookRow, buyOrderName } from './order.ts';
import {
  type BuyOrderEditTerms,
  type CsfloatAccountFacts,
  judgeEdit,
  type Typed,
} from './terms.ts';

interface BuyOrderEditorProps {
  row: BuyOrderBookRow;
  facts: CsfloatAccountFacts;
  /**
   * While true, the fields are disabled and neither Escape, "Keep as is" nor another submit has an
   * effect.
   */
  sending: boolean;
  onSubmit: (terms: BuyOrderEditTerms) => void;
  onClose: () => void;
}

/** New terms for one CSFloat order. A new read of the book leaves what was typed alone. */
export function BuyOrderEditor({ row, facts, sending, onSubmit, onClose }: BuyOrderEditorProps) {
  // The initialiser runs once per mount, so a later read that replaces `row` does not move the
  // baseline for the filters. Null filters give a blank draft and an empty set of held kinds.
  const [opening] = useState(() => ({
    draft: draftFromFilters(row.filters),
    held: new Set(row.filters?.map(({ kind }) => kind)),
  }));
  // Also filled only on mount. An order without a known price starts with an empty box.
  const [typed, setTyped] = useState<Typed>({
    price: row.priceCents === null ? '' : dollars(row.priceCents),
    quantity: String(row.quantity),
    draft: opening.draft,
  });
  const priceBox = useRef<HTMLInputElement>(null);
  // Selecting the price lets the first key replace it. The empty dependency list keeps later
  // renders from pulling the focus back here while another field is in use.
  useEffect(() => {
    priceBox.current?.focus();
    priceBox.current?.select();
  }, []);
  const verdict = judgeEdit(typed, opening.draft, row, facts);

  function save(event: FormEvent<HTMLFormElement>): void {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    // Checked here as well as on the button, so that no way of submitting sends incomplete terms
    // or sends twice. The check also narrows the verdict to the kind that has terms.
    if (verdict.kind !== 'terms' || sending) return;
    // The fields take no focus while it is sent; this button keeps it.
    event.currentTarget.querySelector<HTMLElement>('[type=submit]')?.focus();
    onSubmit(verdict.terms);
  }

  // The problem or total sits in a status region, so that screen readers announce it as it
  // changes. With null filters the filter fields are replaced by a hint, and only price and
  // quantity remain open to change.
  return (
    <form
      ref={bringIntoSight}
      className="order-editor"
      aria-label={`New terms for the buy order for ${buyOrderName(row)}`}
      onSubmit={save}
      onKeyDown={(event) => {
        // A field may have used this Escape for itself.
        if (event.key === 'Escape' && !event.defaultPrevented && !sending) onClose();
      }}
    >
      <fieldset className="order-fields" disabled={sending}>
        <Field label="Most to pay each (USD)">
          <input
            ref={priceBox}
            className="input"
            inputMode="decimal"
            aria-label="Most to pay for one, in US dollars"
            value={typed.price}
            onChange={(event) => setTyped({ ...typed, price: event.target.value })}
          />
        </Field>
        <Field label="Wanted">
          <input
            className="input"
            inputMode="numeric"
            aria-label="How many are wanted"
            value={typed.quantity}
            onChange={(event) => setTyped({ ...typed, quantity: event.target.value })}
          />
        </Field>
      </fieldset>
      <div role="status">
        {verdict.kind === 'problem' ? (
          <Caption icon="info">{verdict.problem}</Caption>
        ) : (
          <Caption icon="coins">{totalLine(verdict.terms)}</Caption>
        )}
      </div>
      {row.filters === null ? (
        <div className="hint">
          CSFloat tells no filters of this order, so only its price and quantity can be changed
          here.
        </div>
      ) : (
        <BuyOrderFilterFields
          item={row.csfloatItem}
          held={opening.held}
          draft={typed.draft}
          onChange={(draft) => setTyped({ ...typed, draft })}
          disabled={sending}
        />
      )}
      <div className="order-actions">
        <Button
          type="submit"
          variant="primary"
          loading={sending}
          disabled={verdict.kind !== 'terms'}
        >
          Save
        </Button>
        <Button variant="ghost" disabled={sending} onClick={onClose}>
          Keep as is
        </Button>
      </div>
      {verdict.kind === 'terms' &&
        verdict.warnings.map((warning) => (
          <Caption key={warning} icon="alert-triangle" tone="warn">
            {warning}
          </Caption>
        ))}
    </form>
  );
}

function totalLine({ maxPriceCents, quantity }: BuyOrderEditTerms): string {
  // Multiplies in whole cents and formats afterwards: 1,201 cents for each of 5 is 6,005 cents in
  // all.
  return `CSFloat will pay at most ${formatUsd(maxPriceCents)} for each of ${quantity.toLocaleString()}, ${formatUsd(maxPriceCents * quantity)} in all.`;
}
