/*
 * Shows an account's store: its price sheet with quantity inputs, the running total, and the
 * purchases made so far. The reads come from one hook, while the chosen quantities live here and
 * are turned into a basket on each render. Every engine call goes through one runner, which
 * reports success and then starts a fresh read. While a task is busy, the inputs and buttons are
 * disabled.
 */
import { useState } from 'react';
import type { AccountHoldings } from '#shared/answers/portfolio.ts';
import { type NamedStoreEntry, type NamedStoreSheet, unitPriceOf } from '#shared/answers/store.ts';
import { Button } from '../../kit/button.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { failure, OutcomeNotice, useTask } from '../../kit/task.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { engine } from '../../lib/engine.ts';
import { formatAmount } from '../../lib/money/format.ts';
import { formatDateTime } from '../../lib/time/format.ts';
import { basketOf, MOST_UNITS, type Quantities, quantityOf } from './basket.ts';
import { PurchaseRow } from './purchase-row.tsx';
import { useStoreReads } from './use-store-reads.ts';

/**
 * The keys also serve as task marks: the refresh and buy buttons compare task.mark with them to
 * show that they are loading, so a renamed key must change there too.
 */
const SAID = {
  refreshed: 'Price sheet read from the Game Coordinator',
  bought:
    'Purchase submitted. Approve it in the Steam checkout window when it opens; progress shows what Steam has confirmed.',
  cancelled:
    'Cancel sent; the reserved funds return once the wallet and inventory have been observed',
  continued: 'Continuing the purchase',
};

/** A choice keeps its id until it changes, so that a second press cannot buy it a second time. */
const choiceOf = (quantities: Quantities) => ({ quantities, commandId: crypto.randomUUID() });

export function StoreView({ accountId }: { accountId: string }) {
  // A failed read takes the place of the task's outcome in the notice for as long as it is not
  // null.
  const { sheet, purchases, holdings, read, failure: unread } = useStoreReads(accountId);
  // The initialiser is passed as a function so that re-renders keep the first commandId.
  // Quantities and id sit in one state value, so neither can change without the other.
  const [{ quantities, commandId }, setChoice] = useState(() => choiceOf(new Map()));
  const task = useTask();
  const { busy } = task;
  const currency = sheet?.currency ?? holdings?.currency;
  // Without holdings the available amount is null, which basketOf treats as no limit to compare
  // with: the total is then never marked as exceeding, and the sheet and total alone decide
  // whether Buy is enabled.
  const basket = basketOf(sheet, quantities, holdings?.availableToCommitCents ?? null);

  const run = (said: keyof typeof SAID, work: () => Promise<unknown>) =>
    task.run(
      async () => {
        // Awaited first, so a rejected call skips both the success text and the new read and
        // passes its error on to task.run.
        await work();
        task.say({ tone: 'success', text: SAID[said] });
        // Not awaited, so the task can end before the new read has arrived.
        void read();
      },
      { mark: said },
    );
  const buy = async () => {
    await engine.storeBuy({ commandId, accountId, lines: basket.lines });
    // Reached only after storeBuy resolves. If it rejects, the quantities and commandId stay, and
    // another press sends the same id again.
    setChoice(choiceOf(new Map()));
  };

  return (
    <div className="store scroll">
      <Panel className="store-offers">
        <div className="store-line">
          <Button
            icon="refresh"
            loading={task.mark === 'refreshed'}
            disabled={busy}
            onClick={() => run('refreshed', () => engine.storeRefresh(accountId))}
          >
            Refresh price sheet
          </Button>
          <div>
            <div className="hint">{sheetLine(sheet)}</div>
            <div>{walletLine(holdings)}</div>
          </div>
        </div>
        <OutcomeNotice outcome={unread === null ? task.outcome : failure(unread)} />
        {sheet?.entries.length ? (
          <ul>
            {sheet.entries.map((entry) => (
              <EntryRow
                key={entry.entryKey}
                entry={entry}
                currency={sheet.currency}
                quantity={quantities.get(entry.entryKey) ?? 0}
                busy={busy}
                onQuantity={(quantity) =>
                  setChoice(choiceOf(new Map(quantities).set(entry.entryKey, quantity)))
                }
              />
            ))}
          </ul>
        ) : (
          <p className="store-line quiet">
            {sheet
              ? 'The sheet has no entries priced in this wallet currency.'
              : 'Refresh the price sheet to see what the store offers.'}
          </p>
        )}
        <div className="store-line store-total">
          <span>
            Total: {formatAmount(basket.totalCents, currency)}
            {basket.exceeds && (
              <span className="store-excess"> · exceeds the available balance</span>
            )}
          </span>
          <Button
            variant="primary"
            loading={task.mark === 'bought'}
            disabled={busy || !basket.canBuy}
            onClick={() => run('bought', buy)}
          >
            {buyLabel(basket.lines.length)}
          </Button>
        </div>
      </Panel>
      <Panel>
        <PanelHeader title="Purchases" />
        {purchases.length === 0 && <p className="store-line quiet">No purchases yet.</p>}
        <ul>
          {purchases.map((purchase) => (
            <PurchaseRow
              key={purchase.id}
              purchase={purchase}
              busy={busy}
              onCancel={() => run('cancelled', () => engine.storeCancel(accountId, purchase.id))}
              onContinue={() =>
                run('continued', () => engine.storeContinue(accountId, purchase.id))
              }
            />
          ))}
        </ul>
      </Panel>
    </div>
  );
}

interface EntryRowProps {
  entry: NamedStoreEntry;
  currency: number;
  /**
   * A whole number from 0 to MOST_UNITS, as it is either the default 0 or a result of quantityOf.
   */
  quantity: number;
  busy: boolean;
  onQuantity(quantity: number): void;
}

/**
 * The input is controlled: typed text goes through quantityOf to the parent and comes back as the
 * quantity prop. Typing 250 therefore shows 100, and clearing the field shows 0. A zero stays in
 * the parent's map, but basketOf drops it from the lines.
 */
function EntryRow({ entry, currency, quantity, busy, onQuantity }: EntryRowProps) {
  const { name, imageUrl, priceCents, salePriceCents, reason } = entry;
  return (
    <li className="store-entry">
      <span className="store-picture">{imageUrl && <Thumbnail url={imageUrl} name="" />}</span>
      <div>
        <div className="row-name">{name}</div>
        <div className="hint">
          {formatAmount(unitPriceOf(entry), currency)}
          {salePriceCents !== null && ` (was ${formatAmount(priceCents, currency)})`}
          {reason && ` · ${reason}`}
        </div>
      </div>
      <label className="hint">
        Qty
        <input
          className="input"
          type="number"
          min={0}
          max={MOST_UNITS}
          step={1}
          // As text, or a "02" that was typed behind the zero would stay.
          value={String(quantity)}
          aria-label={`Quantity of ${name}`}
          disabled={busy || !entry.purchasable}
          onFocus={(event) => event.target.select()}
          onChange={(event) => onQuantity(quantityOf(event.target.value))}
        />
      </label>
    </li>
  );
}

function sheetLine(sheet: NamedStoreSheet | null): string {
  if (!sheet) return 'No price sheet has been read for this account';
  const { version, currencyLabel, observedAt, parseState } = sheet;
  const line = `Sheet version ${version} · ${currencyLabel} · observed ${formatDateTime(observedAt)}`;
  if (parseState === 'PARSED') return line;
  // The entries stay listed in this case, but basketOf refuses any sheet whose state is not
  // PARSED, so Buy is disabled.
  return `${line} · could not be parsed; showing the last parsed sheet`;
}

function walletLine(holdings: AccountHoldings | null): string {
  if (!holdings?.wallet) return 'Wallet not observed yet';
  const { availableToCommitCents: cents, currency, wallet } = holdings;
  // Null means that the amount is not known, which is kept apart from a balance of 0; zero is
  // formatted like any other amount.
  const available = cents === null ? 'unknown' : formatAmount(cents, currency);
  return `Available to commit: ${available} · wallet observed ${formatDateTime(wallet.observedAt)}`;
}

/**
 * Counts basket lines, not units: three of one entry still reads "Buy 1 entry".
 */
function buyLabel(entries: number): string {
  if (entries === 0) return 'Buy entries';
  return entries === 1 ? 'Buy 1 entry' : `Buy ${entries} entries`;
}
