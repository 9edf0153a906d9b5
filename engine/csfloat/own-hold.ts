import type { CsfloatContext } from './context.ts';

/**
 * A hold that the account has met may have ended since, so a press has Steam asked anew. It tells the
 * hold only of a trade with somebody whose link is known. Who can't be asked about leaves it as it is.
 */
export async function askAboutOwnHold(context: CsfloatContext, accountId: string): Promise<void> {
  const { ledger, now, ports } = context;
  if (ledger.ownHoldRefusal(accountId, now()) === null) return;
  const partner = ledger.holdPartner(accountId) ?? (await lastBuyer(context, accountId));
  if (!partner) return;
  const { steamId64, token } = partner;
  const hold = await ports.trade.getHoldDurations(accountId, steamId64, token).catch(() => null);
  if (hold) ledger.noteOwnHold(accountId, hold.mySeconds, now());
}

async function lastBuyer(context: CsfloatContext, accountId: string) {
  const tradeId = context.ledger.saleThatMetHold(accountId);
  if (tradeId === undefined) return undefined;
  const { trade } =
    (await context.tradesReader.syncTrade(accountId, tradeId).catch(() => null)) ?? {};
  return trade?.tradeToken ? { steamId64: trade.buyerSteamId, token: trade.tradeToken } : undefined;
}
