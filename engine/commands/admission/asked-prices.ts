import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { askedLongAgo } from '#engine/db/orders/asked-long-ago.ts';
import type { CommandMemberRow, CommandRow } from '#engine/db/work/commands.ts';
import { currencyCodeOf } from '#shared/money/currencies.ts';
import type { CommandContext } from '../context.ts';
import type { MemberInput } from './members.ts';

const PRICED_KINDS = ['LIST', 'RELIST', 'REPRICE'];

/** The currency in which a member's price is meant, for its terms. */
export function currencyOfPrice(
  { database }: CommandContext,
  { accountId, priceReceiveCents }: MemberInput,
): Pick<MemberInput, 'currency'> {
  const currency = priceReceiveCents && latestWalletTerms(database, accountId)?.currency;
  return currency ? { currency } : {};
}

/** Why the price that was asked for may not be sent any more; null as long as it may. */
export function outdatedPrice(
  { database, now }: CommandContext,
  command: CommandRow,
  member: Pick<CommandMemberRow, 'account_id' | 'input_json'>,
): string | null {
  if (!PRICED_KINDS.includes(command.kind)) return null;
  const tooOld = askedLongAgo(command.created_at, now());
  if (tooOld !== null) return tooOld;
  const asked: Partial<MemberInput> = JSON.parse(member.input_json ?? '{}');
  const wallet = latestWalletTerms(database, member.account_id);
  return wallet === null || wallet.currency === (asked.currency ?? wallet.currency)
    ? null
    : `The wallet is now in ${currencyCodeOf(wallet.currency)}; ask again`;
}
