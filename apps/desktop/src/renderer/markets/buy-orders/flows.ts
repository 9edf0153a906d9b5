import { useState } from 'react';
import { invoke } from '../../lib/engine.ts';
import { VENUE_ID, VENUE_NAME } from '../../lib/marketplaces.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { useWorkRefresh } from '../../work/provider.tsx';
import type { VenueChosen } from '../venue-filter.tsx';
import {
  type BuyOrderBookRow,
  type BuyOrderReport,
  buyOrderKey,
  buyOrderName,
  describeAdmission,
  describeOutcome,
} from './order.ts';
import type { BuyOrderEditTerms } from './terms.ts';

type Report = (report: BuyOrderReport | null) => void;

/** One row at a time is open to a question or an editor; the sends of several may be out. */
function useRowFlow(failureTitle: string, report: Report, settled: () => void) {
  const [openKey, setOpenKey] = useState<string | null>(null);
  const [sending, setSending] = useState<readonly string[]>([]);
  const refreshWork = useWorkRefresh();
  return {
    phase<Open extends string>(row: BuyOrderBookRow, open: Open): 'sending' | Open | 'idle' {
      const key = buyOrderKey(row);
      if (sending.includes(key)) return 'sending';
      return key === openKey ? open : 'idle';
    },
    open: (row: BuyOrderBookRow) => setOpenKey(buyOrderKey(row)),
    close: (row: BuyOrderBookRow) => setOpenKey((key) => (key === buyOrderKey(row) ? null : key)),
    async send(row: BuyOrderBookRow, work: () => Promise<BuyOrderReport>): Promise<void> {
      const key = buyOrderKey(row);
      setSending((keys) => [...keys, key]);
      report(null);
      report(await work().catch((error) => failed(failureTitle, error)));
      setSending((keys) => keys.filter((other) => other !== key));
      settled();
      void refreshWork();
    },
  };
}

function failed(title: string, error: unknown): BuyOrderReport {
  return { tone: 'error', title, detail: sentenceOf(error) };
}

export async function cancelBuyOrder(row: BuyOrderBookRow): Promise<BuyOrderReport> {
  const { accountId, buyOrderId } = row;
  if (row.venue === 'STEAM') {
    const outcome = await invoke({ type: 'buyOrder.cancel', accountId, buyOrderId });
    return describeOutcome(outcome, buyOrderName(row));
  }
  const commandId = crypto.randomUUID();
  await invoke({ type: 'csfloat.buyOrderCancel', commandId, accountId, orderId: buyOrderId });
  return describeAdmission('cancel', buyOrderName(row));
}

export type CancelFlow = ReturnType<typeof useCancelBuyOrder>;

export function useCancelBuyOrder(report: Report, settled: () => void) {
  const flow = useRowFlow('The cancel was not sent', report, settled);
  return {
    phase: (row: BuyOrderBookRow) => flow.phase(row, 'asking'),
    ask: flow.open,
    answer(row: BuyOrderBookRow, yes: boolean): void {
      flow.close(row);
      if (yes) void flow.send(row, () => cancelBuyOrder(row));
    },
  };
}

export type EditFlow = ReturnType<typeof useEditBuyOrder>;

/** An editor whose change was refused stays open, with what was typed. */
export function useEditBuyOrder(report: Report, settled: () => void) {
  const flow = useRowFlow('The change was not sent', report, settled);
  return {
    phase: (row: BuyOrderBookRow) => flow.phase(row, 'editing'),
    open: flow.open,
    close: flow.close,
    submit: (row: BuyOrderBookRow, terms: BuyOrderEditTerms) =>
      flow.send(row, async () => {
        const { accountId, buyOrderId: orderId } = row;
        const commandId = crypto.randomUUID();
        await invoke({ type: 'csfloat.buyOrderEdit', commandId, accountId, orderId, ...terms });
        flow.close(row);
        return describeAdmission(terms.constraints ? 'refilter' : 'edit', buyOrderName(row));
      }),
  };
}

/** Has the venues read again. Where one was, the book says all there is to say. */
export async function refreshBuyOrders(
  accountIds: readonly string[],
  venue: VenueChosen,
): Promise<BuyOrderReport | null> {
  const label = venue && VENUE_NAME[VENUE_ID[venue]];
  try {
    const asked = { accountIds: [...accountIds], venue: venue || null };
    const read = await invoke({ type: 'buyOrders.refresh', ...asked });
    if (Object.values(read).some(({ STEAM, CSFLOAT }) => STEAM || CSFLOAT)) return null;
    return {
      tone: 'info',
      title: label ? null : 'Neither venue was read',
      detail: `No account in view is connected to ${label || 'either venue'}, or its reads are held back after failures. The list is as the last read left it.`,
    };
  } catch (error) {
    return failed(`${label || 'The'} buy orders could not be read`, error);
  }
}

export function useRefreshBuyOrders(report: Report, settled: () => void) {
  const [busy, setBusy] = useState(false);
  async function run(accountIds: readonly string[], venue: VenueChosen): Promise<void> {
    setBusy(true);
    report(null);
    const trouble = await refreshBuyOrders(accountIds, venue);
    if (trouble) report(trouble);
    setBusy(false);
    settled();
  }
  return { busy, run };
}
