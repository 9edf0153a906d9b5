import { busyKeysFromWork } from '../../lib/words/work.ts';
import type { WorkRow } from '../../work/row.ts';

const PRICED: ReadonlySet<string> = new Set([
  'LIST',
  'REPRICE',
  'CSFLOAT_LIST',
  'CSFLOAT_CREATE',
  'CSFLOAT_REPRICE',
]);

/**
 * The items for which no price can be sent now. A price that has not gone out yet, or that its venue has put
 * off, keeps none away: a new one takes its place.
 */
export function keysWithoutNewPrice(work: readonly WorkRow[]): Set<string> {
  return busyKeysFromWork(
    work.filter(({ commandKind, canStop }) => canStop !== 1 || !PRICED.has(commandKind)),
  );
}
