import type { BookSchedulerStatus, StopCause } from '#shared/answers/market-data.ts';
import type { PortfolioValuation } from '#shared/answers/valuation.ts';
import { formatClock } from '../lib/time/format.ts';
import { plural } from '../lib/words/text.ts';

type Pricing = Pick<PortfolioValuation, 'fill' | 'status' | 'prices'>;

const STOPPED: Record<StopCause, { by: string; why: string }> = {
  refused: { by: 'by Steam', why: 'Steam asked this computer to slow down' },
  failing: { by: 'by Steam', why: "Steam's market does not work right now" },
  'no-answer': { by: 'without an answer', why: 'Steam could not be reached' },
};

function stopOf({ stopCause }: BookSchedulerStatus) {
  return STOPPED[stopCause ?? 'refused'];
}

/** When a pause ends, as far as that is known. */
export function timeOrLater(iso: string | null): string {
  return iso === null ? 'later' : formatClock(iso);
}

export function doneOf(done: number, total: number): string {
  return `${done.toLocaleString()} of ${total.toLocaleString()}`;
}

/** "8 of 9 kinds". */
export function kindsOf(done: number, total: number): string {
  return `${done.toLocaleString()} of ${plural(total, 'kind')}`;
}

/** Steam lets a computer read only so many books in a minute. */
function timeLeft({ fillMinutesLeft }: BookSchedulerStatus): string {
  if (fillMinutesLeft === null) return " · your accounts' work comes first";
  return fillMinutesLeft > 1 ? ` · about ${fillMinutesLeft} minutes left` : '';
}

function fillState({ fill, status }: Pricing): string {
  const { offeredRps, fillRps, slowedUntil } = status;
  const slowed = offeredRps < fillRps ? ` · slowed to ${offeredRps} rps by latency` : '';
  switch (fill) {
    case 'filling':
      return `${status.fillTotal > 0 ? `reading ${kindsOf(status.fillDone, status.fillTotal)}${timeLeft(status)}` : 'reading'}${slowed}`;
    case 'complete':
      return `read · ${plural(status.reads, 'read')} this session${slowed}`;
    case 'stopped':
      return `paused ${stopOf(status).by} until ${timeOrLater(status.stoppedUntil)}${timeLeft(status)}`;
    case 'slowed':
      return `paused a minute for latency${slowedUntil ? `, until ${formatClock(slowedUntil)}` : ''}`;
    case 'paused':
      return 'paused while the window was hidden';
    case 'idle':
      return 'idle';
  }
}

export function booksLabel(answer: Pricing): string {
  const { prices, status } = answer;
  if (!prices) return fillState(answer);
  const snapshot = `Kestrova prices from ${formatClock(prices.generatedAt)} · ${plural(prices.coveredKinds, 'kind')}`;
  if (prices.bookKinds === 0 && status.fillTotal === 0) return snapshot;
  const fromSteam = prices.bookKinds > 0 ? `${plural(prices.bookKinds, 'kind')} from Steam, ` : '';
  return `${snapshot}; ${fromSteam}${fillState(answer)}`;
}

function curvesLabel(curves: PortfolioValuation['curves']): string | null {
  if (!curves || curves.skins === 0) return null;
  const { fill, withoutCurve } = curves;
  const covered = `float curves for ${plural(curves.kinds, 'kind')}`;
  switch (fill.state) {
    case 'filling':
      return `reading float curves, ${doneOf(fill.done, fill.total)}`;
    case 'deferred':
      return `${covered}, the rest paused until ${timeOrLater(fill.resumesAt)}`;
    case 'idle':
    case 'complete':
      return withoutCurve.kinds > 0
        ? `${covered}, none published for ${plural(withoutCurve.kinds, 'kind')}`
        : covered;
  }
}

export function fillLabel(answer: PortfolioValuation): string {
  const curves = curvesLabel(answer.curves);
  return curves ? `${booksLabel(answer)}; ${curves}` : booksLabel(answer);
}

export function shortFill({ fill, status, prices }: Pricing): string {
  if (fill === 'filling') {
    const { fillDone, fillTotal } = status;
    return fillTotal > 0
      ? `${fillDone.toLocaleString()} / ${fillTotal.toLocaleString()}`
      : 'reading';
  }
  if (fill === 'stopped') return `paused ${stopOf(status).by}`;
  if (prices) return `Kestrova ${formatClock(prices.generatedAt)}`;
  return fill === 'complete' ? 'read' : fill;
}

export function pricingProgress({ fill, status }: Pricing): string {
  if (fill === 'stopped') return `Pricing paused ${stopOf(status).by}`;
  return status.fillTotal > 0
    ? `Pricing ${kindsOf(status.fillDone, status.fillTotal)}${timeLeft(status)}`
    : 'Pricing…';
}

export function whyStopped({ status }: Pricing): string {
  return stopOf(status).why;
}

export function stoppedSentence({ status }: Pricing): string {
  return `${stopOf(status).why}; prices resume at ${timeOrLater(status.stoppedUntil)}.`;
}
