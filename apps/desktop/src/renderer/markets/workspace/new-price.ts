import { busyKeysFromWork } from '../../lib/words/work.ts';
import type { WorkRow } from '../../work/row.ts';

const PRICES: ReadonlySet<string> = new Set([
  'LIST',
  'RELIST',
  'REPRICE',
  'CSFLOAT_CREATE',
  'CSFLOAT_REPRICE',
]);
/** A step towards the listing is out, and its end is waited for. */
const IS_OUT: ReadonlySet<string> = new Set(['RUNNING', 'RETRIEVING', 'AWAITING_OBSERVATION']);

/**
 * The items for which no price can be sent now. A price that has not gone out yet, or that its venue has put
 * off, keeps none away: a new one takes its place.
 */
export function keysWithoutNewPrice(work: readonly WorkRow[]): Set<string> {
  return busyKeysFromWork(
    work.filter(
      ({ canStop, commandKind, memberState }) =>
        canStop !== 1 || !PRICES.has(commandKind) || IS_OUT.has(memberState),
    ),
  );
}
