import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { askedLongAgo } from '#engine/db/orders/asked-long-ago.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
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
