import { busyKeysFromWork } from '../../lib/words/work.ts';
import type { WorkRow } from '../../work/row.ts';

const REPRICED: ReadonlySet<string> = new Set(['REPRICE', 'CSFLOAT_REPRICE']);
const LISTED: ReadonlySet<string | null | undefined> = new Set([
  'CREATE_SELL_LISTING',
  'CSFLOAT_CREATE',
]);

/** A listing whose turn is still to come would be made later, and take the place of the newer one. */
const isPrice = ({ commandKind, actionKind }: WorkRow) =>
  REPRICED.has(commandKind) || LISTED.has(actionKind);

/**
 * The items for which no price can be sent now. A price that has not gone out yet, or that its venue has put
 * off, keeps none away: a new one takes its place.
 */
export function keysWithoutNewPrice(work: readonly WorkRow[]): Set<string> {
  return busyKeysFromWork(work.filter((row) => row.canStop !== 1 || !isPrice(row)));
}
