import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { askedLongAgo } from '#engine/db/orders/asked-long-ago.ts';
import type { CommandMemberRow } from '#engine/db/work/commands.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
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

/** Why a figure that was read in one currency is no price: the wallet has another now. */
export function otherCurrencyProblem(
  { database }: CommandContext,
  { accountId, currency }: Pick<MemberInput, 'accountId' | 'currency'>,
): string | null {
  const wallet = latestWalletTerms(database, accountId);
  return wallet === null || wallet.currency === (currency ?? wallet.currency)
    ? null
    : `The wallet is now in ${currencyCodeOf(wallet.currency)}; ask again`;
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
