import type { RecordConnection } from '#engine/db/connection.ts';
import { associate } from '#engine/db/csfloat/identity.ts';
import { itemByLocalId } from '#engine/db/holdings/items.ts';
import { latestCompleteObservation } from '#engine/db/reads/observations.ts';
import { communityEvidence, csfloatHeld } from '#engine/db/trades/evidence.ts';
import type { CsfloatEligibility } from '#shared/answers/csfloat.ts';

const csfloatEligibilityAskLimit = 100;

const csfloatNotTradableText = 'CSFloat reports the item as not tradable';
const notInCsfloatInventoryText = 'CSFloat does not hold this item in its inventory read';

type Verdict = Omit<CsfloatEligibility, 'localId'>;

/** What CSFloat would say to listing an item; null when it was never asked for its inventory. */
function csfloatEligibilityOracle(
  record: RecordConnection,
  accountId: string,
): ((localId: string) => Verdict) | null {
  if (!latestCompleteObservation(record, accountId, 'csfloat-inventory')) return null;
  const assets = new Set<string>();
  const eligible = new Map<string, boolean>();
  for (const held of csfloatHeld(record, accountId)) {
    assets.add(held.asset_id);
    const localId = associate(record, accountId, held.item);
    if (localId !== null) {
      // Where CSFloat leaves it out, Steam's own word decides.
      const canBeTraded =
        held.eligible ?? communityEvidence(record, accountId, held.asset_id)?.tradable;
      eligible.set(localId, eligible.get(localId) === true || canBeTraded === 1);
    }
  }
  return (localId) => {
    const known = eligible.get(localId);
    if (known === true) return { state: 'eligible', reason: null };
    if (known === false) return { state: 'ineligible', reason: csfloatNotTradableText };
    const assetId = itemByLocalId(record, accountId, localId)?.asset_id;
    return assetId && assets.has(assetId)
      ? {
          state: 'ineligible',
          reason: 'CSFloat holds this asset under an identity that does not match the item',
        }
      : { state: 'absent', reason: notInCsfloatInventoryText };
  };
}

export function csfloatEligibility(
  record: RecordConnection,
  accountId: string,
  localIds: readonly string[],
): CsfloatEligibility[] {
  const asked = [...new Set(localIds)].slice(0, csfloatEligibilityAskLimit);
  if (asked.length === 0) return [];
  const verdictOf = csfloatEligibilityOracle(record, accountId);
  return asked.map((localId) => ({
    localId,
    ...(verdictOf ? verdictOf(localId) : { state: 'unknown' as const, reason: null }),
  }));
}
