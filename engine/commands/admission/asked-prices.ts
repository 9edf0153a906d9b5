import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { askedLongAgo } from '#engine/db/orders/asked-long-ago.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
import type { StepRow } from '#engine/db/work/steps.ts';
import { FAMILY_VIEW_ON, NO_WALLET, NO_WALLET_TO_SELL } from '#shared/answers/told-apart.ts';
import { otherWalletProblem } from '#shared/money/currencies.ts';
import type { CommandContext } from '../context.ts';
import type { MemberInput } from './members.ts';

const MARKET_KINDS = ['LIST', 'RELIST', 'REPRICE', 'DELIST_TO_STORE'];

/** The currency in which a member's price is meant where the request does not say, for its terms. */
export function currencyOfPrice(
  { database }: CommandContext,
  { accountId, priceReceiveCents }: MemberInput,
): Pick<MemberInput, 'currency'> {
  const currency = priceReceiveCents && latestWalletTerms(database, accountId)?.currency;
  return currency ? { currency } : {};
}

/** Why nobody could be sure what the price of a new request means. */
export function unknownCurrencyProblem(
  context: CommandContext,
  member: MemberInput,
): string | null {
  const { accountId, priceReceiveCents } = member;
  const { currency = currencyOfPrice(context, member).currency } = member;
  if (!priceReceiveCents || currency !== undefined) return null;
  const lastLook = context.database.latestObservation(accountId, 'steam-wallet');
  if (lastLook?.error?.includes(FAMILY_VIEW_ON)) return FAMILY_VIEW_ON;
  return lastLook?.error?.includes(NO_WALLET)
    ? NO_WALLET_TO_SELL
    : 'Steam has not shown the wallet of this account yet, so its currency is not known; try again in a moment';
}

/** Why a price that was asked for is none in the wallet as it is now. */
export function otherCurrencyProblem(
  { database }: CommandContext,
  { accountId, currency }: Pick<MemberInput, 'accountId' | 'currency'>,
): string | null {
  return currency === undefined
    ? null
    : otherWalletProblem(currency, latestWalletTerms(database, accountId)?.currency);
}

/** Why what was asked of the market may not be sent any more; null as long as it may. */
export function outdatedWish(
  context: CommandContext,
  member: Pick<CommandMemberRow, 'command_id' | 'account_id' | 'input_json'>,
): string | null {
  const command = context.database.command(member.command_id);
  if (command === undefined || !MARKET_KINDS.includes(command.kind)) return null;
  const tooOld = askedLongAgo(command.created_at, context.now());
  if (tooOld !== null) return tooOld;
  const { currency }: Partial<MemberInput> = JSON.parse(member.input_json ?? '{}');
  return otherCurrencyProblem(context, { accountId: member.account_id, currency });
}

/** The same for one of its hops. */
export function outdatedHop(
  context: CommandContext,
  { member, hop }: { member: CommandMemberRow; hop: StepRow },
): string | null {
  // What was taken off the market for it is stored however late. A price that was corrected is taken off
  // also where the new one can no longer be asked for.
  const isCorrected =
    hop.kind === 'DELIST' && context.database.command(hop.command_id)?.kind === 'LIST';
  return hop.kind === 'STORE' || isCorrected ? null : outdatedWish(context, member);
}
