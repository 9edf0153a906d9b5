import { randomUUID } from 'node:crypto';
import { type DraftMemberInput, endCapture } from '#engine/db/work/drafts.ts';
import type { EngineContext } from '#engine/kernel/context.ts';
import type { SelectionStatus } from '#shared/answers/selection.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';

const WRITTEN_AT_ONCE = 500;

/** The holdings that a filter matches, all as they are in one moment. */
type FindHoldings = (accountIds: readonly string[], filter: InventoryFilter) => DraftMemberInput[];

type SubmitRequest = CommandOf<'command.submit'>;

/** A holding named by its id, or any units of a stack, with what is to become of it. */
type MemberInput = Omit<NonNullable<SubmitRequest['members']>[number], 'localId'> &
  ({ localId: string } | { stackKey: string });

/** What a command says of the holdings it is about. */
type NamesMembers = Pick<
  SubmitRequest,
  | 'members'
  | 'manifestToken'
  | 'manifestRevision'
  | 'destinations'
  | 'priceReceiveCents'
  | 'currency'
>;

/** A command carries the token of a selection that is gone, unfinished or changed since. */
export class UnusableSelection extends Error {}

/** Either could be what the person meant, and to pick one would pass over items in silence. */
export function refuseMembersBesideManifest(members: readonly unknown[]): void {
  if (members.length === 0) return;
  throw new Error('A request names either its items or a frozen selection, not both.');
}

/** Freezes what a person selected, so that a later change of the inventory adds nothing to it. */
export class Selections {
  constructor(
    private readonly context: EngineContext,
    private readonly findHoldings: FindHoldings,
  ) {}

  /** Takes every holding that matches now, whatever moves while they are written. */
  async captureMatching({
    accountIds,
    filter = {},
  }: Omit<CommandOf<'selection.matching'>, 'type'>): Promise<SelectionStatus> {
    const { database, ports, now } = this.context;
    const scope = this.scope(accountIds);
    const held = this.findHoldings(scope, filter);
    const token = randomUUID();
    try {
      database.insertDraft(token, scope, filter, now(), true);
      for (let written = 0; written < held.length; written += WRITTEN_AT_ONCE) {
        database.insertDraftMembers(token, held.slice(written, written + WRITTEN_AT_ONCE));
        // Others want the engine's thread too.
        await ports.clock.sleep(0);
      }
      endCapture(database, token);
    } catch (error) {
      database.deleteDraft(token);
      throw error;
    }
    return this.read(token);
  }

  capture({ accountIds, members }: Omit<CommandOf<'selection.capture'>, 'type'>): SelectionStatus {
    const { database, now } = this.context;
    for (const accountId of new Set([...accountIds, ...members.map((one) => one.accountId)])) {
      database.requireAccount(accountId);
    }
    const named = new Set(members.map(({ accountId, localId }) => `${accountId}:${localId}`));
    if (named.size < members.length) throw new Error('A selection can hold each item only once.');
    const token = randomUUID();
    database.transaction(() => {
      database.insertDraft(token, accountIds, undefined, now(), false);
      database.insertDraftMembers(
        token,
        members.map(({ quantity = 1, ...member }) => ({ ...member, quantity })),
      );
    });
    return this.read(token);
  }

  exclude({
    token,
    revision,
    members,
  }: Omit<CommandOf<'selection.exclude'>, 'type'>): SelectionStatus {
    const { database } = this.context;
    if (this.draft(token).revision !== revision) throw new Error('Selection revision mismatch');
    database.excludeDraftMembers(
      token,
      members.map(({ accountId, localId }) => ({ accountId, memberId: localId })),
    );
    return this.read(token);
  }

  read(token: string): SelectionStatus {
    const { state, preparing, revision } = this.draft(token);
    const isDraft = state === 'DRAFT';
    return {
      token,
      revision: revision ?? 1,
      state: isDraft ? (preparing ? 'DRAFT' : 'COMPLETE') : 'RELEASED',
      counts: this.context.database.draftCounts(token),
    };
  }

  /** The members of a command: those it lists, or those of the selection whose token it carries. */
  resolveMembers(request: NamesMembers): MemberInput[] {
    const {
      members = [],
      manifestToken,
      manifestRevision,
      destinations,
      priceReceiveCents,
      currency,
    } = request;
    if (manifestToken === undefined) return members;
    refuseMembersBesideManifest(members);
    const { database } = this.context;
    const draft = database.draft(manifestToken);
    if (draft?.state !== 'DRAFT' || draft.preparing) {
      throw new UnusableSelection('Selection token is unexecutable');
    }
    if (manifestRevision !== undefined && manifestRevision !== draft.revision) {
      throw new UnusableSelection('Selection token revision is stale');
    }
    return database.draftMembers(manifestToken).map((member) => {
      const { accountId, memberId, localId = memberId, stackKey, quantity = 1, casketId } = member;
      const destinationCasketId = destinations?.[accountId];
      return {
        accountId,
        ...(stackKey ? { stackKey } : { localId }),
        quantity,
        ...(casketId && { sourceCasketId: casketId }),
        ...(destinationCasketId && { destinationCasketId }),
        ...(priceReceiveCents !== undefined && { priceReceiveCents }),
        ...(currency !== undefined && { currency }),
      };
    });
  }

  private draft(token: string) {
    const draft = this.context.database.draft(token);
    if (draft === undefined) throw new Error('Unknown selection');
    return draft;
  }

  private scope(accountIds: readonly string[]): string[] {
    const scope = [...new Set(accountIds)].sort();
    const known = this.context.database.knownAccountIds(scope);
    if (scope.length === 0 || scope.length < accountIds.length || known.length < scope.length) {
      throw new Error('Invalid selection account scope');
    }
    return scope;
  }
}
