import type { RecordConnection } from '#engine/db/connection.ts';
import { openSaleNames } from '#engine/db/csfloat/sales.ts';
import { openTransferSends } from '#engine/db/reads/transfer-sends.ts';
import type { RefreshStatus, ScopeStatus } from '#shared/answers/refresh.ts';
import type { AccountReads } from './account.ts';
import type { ReadScope } from './scope.ts';

export function statusOf(account: AccountReads): ScopeStatus[] {
  return [...account.scopes.values()].map((scope) => {
    const failed = account.faultOf(scope.ref);
    return {
      ref: scope.ref,
      since: scope.since,
      needs: scope.needs.length,
      ...standing(account, scope),
      ...(failed && { failed }),
    };
  });
}

function standing(
  account: AccountReads,
  scope: ReadScope,
): Pick<ScopeStatus, 'state' | 'until' | 'reason'> & { since?: string } {
  if (!account.isReadable(scope.ref)) {
    const reason = account.gcReason();
    return { state: 'unreadable', ...(reason && { reason }) };
  }
  if (scope.walk) return { state: 'walking', since: scope.walk.startedAt };
  const hold = account.holds.of(scope);
  if (hold) {
    const until = new Date(hold.notBeforeMs).toISOString();
    return { state: 'held', until, ...(scope.holdReason && { reason: scope.holdReason }) };
  }
  return { state: scope.needs.length > 0 ? 'due' : 'idle' };
}

export function refreshStatusOf(account: AccountReads, nowMs: number): RefreshStatus {
  const { accountId, tier, kept, holds } = account;
  const status: RefreshStatus = { accountId, tier, running: kept, scopes: statusOf(account) };
  const restsUntilMs = account.steamRestsUntilMs();
  if (restsUntilMs !== null) {
    return { ...status, heldUntil: new Date(restsUntilMs).toISOString(), reason: 'steam-rests' };
  }
  const { shown } = holds;
  if (shown === null || shown.untilMs <= nowMs) return status;
  return {
    ...status,
    heldUntil: new Date(shown.untilMs).toISOString(),
    reason: shown.reason,
    ...(shown.surface && { heldSurface: shown.surface }),
  };
}

/** Whether a transfer to or from the account is under way, or a sale on CSFloat is still to be delivered. */
export function isDelivering(record: RecordConnection, accountId: string): boolean {
  return (
    openTransferSends(record, accountId).length > 0 || openSaleNames(record, accountId).length > 0
  );
}
