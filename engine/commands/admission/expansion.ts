import { mayComeBack } from '#engine/db/holdings/with-market.ts';
import { scopeKey } from '#engine/db/reads/surfaces.ts';
import type { CommandMemberRow, CommandRow } from '#engine/db/work/commands.ts';
import { looksForMissing } from '#engine/db/work/missing.ts';
import { awaitsPriceRequest } from '#engine/db/work/open-requests.ts';
import type { SteamCommandKind } from '#engine/db/work/stages.ts';
import type { CommandContext } from '../context.ts';
import { outdatedWish } from './asked-prices.ts';
import { admitMember } from './hops.ts';
import { newListingProblem } from './listing-problems.ts';
import type { MemberInput } from './members.ts';
import { preflight } from './preflight.ts';

/** So many are written at once, and more would hold up the other accounts. */
const PAGE = 10;
/** An older version of the desk stored groups whole. */
const NAMES_NO_ITEM = 'This selection names a group; select again';

/**
 * Admits the prepared members of one account. The world may have changed since they were asked
 * for, so each is checked once more, and a problem rejects only that one.
 */
export async function expandPrepared(
  context: CommandContext,
  command: CommandRow,
  accountId: string,
  signal: AbortSignal,
): Promise<void> {
  let after = '';
  const nextPage = () => context.work.preparedMembers(command.id, accountId, after, PAGE);
  while (!signal.aborted) {
    await lookForMissing(context, accountId, nextPage());
    if (signal.aborted) return;
    const page = nextPage();
    context.database.transaction(() => {
      for (const member of page) expand(context, command, member);
    });
    after = page.at(-1)?.local_id ?? after;
    if (page.length < PAGE) return;
    await context.ports.clock.sleep(0, signal);
  }
}

/** Of what its owner has put into a storage unit, the game tells only that it left the inventory. */
async function lookForMissing(
  { database, reads, now }: CommandContext,
  accountId: string,
  members: readonly CommandMemberRow[],
): Promise<void> {
  const looks = members.flatMap(({ local_id: localId }) => {
    const item = database.itemByLocalId(accountId, localId);
    return item?.location === 'MISSING' ? looksForMissing(database, item) : [];
  });
  const refs = new Map(looks.map((ref) => [scopeKey(ref), ref]));
  const startedAfter = now();
  await Promise.all(
    [...refs.values()].map((ref) => reads.need(accountId, { ref, startedAfter, priority: 'work' })),
  );
}

function expand(context: CommandContext, command: CommandRow, row: CommandMemberRow): void {
  // Only the commands of these kinds are ever prepared.
  const asked = command.kind as SteamCommandKind;
  const member: MemberInput | null = JSON.parse(row.input_json ?? 'null');
  if (!member?.localId) {
    context.work.rejectMember(row, NAMES_NO_ITEM);
    return;
  }
  if (asked === 'LIST' && mayComeBack(context.database, row.account_id, row.local_id)) {
    // What is not back from the market yet is listed once it is.
    const problem = outdatedWish(context, row) ?? newListingProblem(context, member);
    if (problem === null) admitMember(context, command.id, asked, member);
    else context.work.rejectMember(row, problem);
    return;
  }
  // It was taken on as a correction. Its hop begins once it is known what there is to correct.
  if (awaitsPriceRequest(context.database, asked, member)) {
    admitMember(context, command.id, asked, member);
    return;
  }
  // Of the listing that an earlier request became, nobody knew when this was asked for.
  const isListed = asked === 'LIST' && context.orders.listingInTheWay(row) !== null;
  const kind = isListed ? 'RELIST' : asked;
  const terms: MemberInput = isListed ? { ...member, force: true } : member;
  const problem = outdatedWish(context, row) ?? preflight(context, { kind }, [terms], 'dispatch');
  if (problem === null) admitMember(context, command.id, kind, member);
  else context.work.rejectMember(row, problem);
}
