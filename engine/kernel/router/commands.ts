import { randomUUID } from 'node:crypto';
import type { CommandInput } from '#engine/commands/admission/members.ts';
import { latestWalletTerms } from '#engine/db/ledger/wallet-terms.ts';
import { openSteamListingFor } from '#engine/db/orders/orders.ts';
import { draftAccounts } from '#engine/db/work/drafts.ts';
import { steps } from '#engine/db/work/steps.ts';
import type { SubmitAnswer } from '#shared/answers/commands.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { EngineContext } from '../context.ts';
import type { GcSessionServices } from '../gc-session.ts';
import type { PersonReads } from '../person-reads.ts';
import type { Services } from '../services.ts';
import { argumentsOf, type Handlers } from './handlers.ts';
import { cancelPurchase } from './store.ts';

type CommandServices = GcSessionServices &
  Pick<
    Services,
    | 'commands'
    | 'inGameStore'
    | 'transfers'
    | 'csfloatAccount'
    | 'csfloatSelling'
    | 'csfloatDelivery'
  >;

/** Selections, and the commands that move or list what they hold. */
export function commandHandlers(
  services: CommandServices,
  person: PersonReads,
  { database }: EngineContext,
) {
  const { commands, csfloatAccount, transfers } = services;

  /** A listing must not meet one on CSFloat that the desk has not seen yet. */
  const readCsfloatListings = async ({ kind, members = [], manifestToken }: CommandInput) => {
    if (kind !== 'LIST' && kind !== 'RELIST') return;
    const accounts = new Set(members.map((member) => member.accountId));
    if (manifestToken) {
      for (const accountId of draftAccounts(database, manifestToken)) accounts.add(accountId);
    }
    // Who only asks for patience says so at once.
    const isHeard = (id: string) =>
      ['CONNECTED', 'THROTTLED'].includes(csfloatAccount.status(id).status);
    const look = (id: string) => person.ensureFresh(id, ['csfloat-stall', 'csfloat-trades']);
    // Together: one after another they would wait out CSFloat's silence once for each.
    await Promise.all([...accounts].filter(isHeard).map(look));
  };

  /** What its owner has just answered on the phone may be for sale by now, or free. */
  const readAnsweredListings = async ({ kind, members = [] }: CommandInput) => {
    if (kind !== 'LIST' && kind !== 'REPRICE') return;
    const waiting = members.filter(
      ({ accountId, localId }) =>
        openSteamListingFor(database, accountId, localId)?.raw_bucket === 'PENDING_CONFIRMATION',
    );
    const accounts = new Set(waiting.map((member) => member.accountId));
    await Promise.all([...accounts].map((accountId) => person.read(accountId, 'steam-market')));
  };

  /** Whoever lists at once after the first sign-in names a price before any look at the wallet. */
  const readUnseenWallets = async ({ members = [] }: CommandInput) => {
    const priced = members.filter(({ priceReceiveCents }) => priceReceiveCents);
    const accounts = new Set(priced.map((member) => member.accountId));
    const isUnseen = (accountId: string) => latestWalletTerms(database, accountId) === null;
    const read = (accountId: string) => person.read(accountId, 'steam-wallet');
    await Promise.all([...accounts].filter(isUnseen).map(read));
  };

  const prepare = async (request: CommandInput): Promise<SubmitAnswer> => {
    await readUnseenWallets(request);
    await readAnsweredListings(request);
    await readCsfloatListings(request);
    const command = await (request.oneByOne
      ? commands.prepareOneByOne(request)
      : commands.prepare(request));
    if (command.state === 'REJECTED') {
      throw new Error(command.reject_reason ?? 'Command rejected');
    }
    return command;
  };

  const move = (
    kind: 'STORE' | 'RETRIEVE',
    { accountId, localIds, casketId, authority }: CommandOf<'storage.store' | 'storage.retrieve'>,
  ) => {
    const unit =
      kind === 'STORE' ? { destinationCasketId: casketId } : { sourceCasketId: casketId };
    return prepare({
      commandId: randomUUID(),
      kind,
      members: localIds.map((localId) => ({ accountId, localId, ...unit })),
      ...(authority && { authority }),
    });
  };

  return {
    'store.precheck': (command) => commands.precheck(argumentsOf(command)),

    'command.submit': (command) => {
      const { consent, force, ...rest } = argumentsOf(command);
      return prepare({ ...rest, ...(consent?.length && { consent }), ...(force && { force }) });
    },
    'command.read': ({ commandId }) => commands.commandProgress(commandId),
    'command.stop': async ({ commandId, accountIds }) => {
      const asked = database.command(commandId);
      if (asked?.kind === 'STORE_PURCHASE') {
        // Its hops cannot simply stop: Steam has a transaction open, and money is held for it.
        await cancelPurchase(services, commandId);
        return database.command(commandId) ?? asked;
      }
      // The hops of a transfer go by its id, so its parts stay together.
      const isTransfer = asked?.kind === 'ACCOUNT_TRANSFER';
      if (isTransfer && accountIds && (await transfers.cancelSome(commandId, accountIds))) {
        return database.command(commandId) ?? asked;
      }
      const command =
        accountIds && !isTransfer
          ? await commands.stopOn(commandId, accountIds)
          : commands.stop(commandId);
      // What CSFloat refused for now waits on a timer of its own service, which ends it.
      for (const hop of command.kind.startsWith('CSFLOAT_') ? steps(database, command.id) : []) {
        services.csfloatSelling.schedule(hop.account_id);
        services.csfloatDelivery.schedule(hop.account_id);
      }
      // The offers of a transfer are out, and its service has Steam cancel them.
      for (const hop of command.kind === 'ACCOUNT_TRANSFER' ? steps(database, commandId) : []) {
        transfers.schedule(hop.account_id);
      }
      return command;
    },
    'listing.create': ({ accountId, localId, priceReceiveCents }) =>
      prepare({
        commandId: randomUUID(),
        kind: 'LIST',
        members: [{ accountId, localId, priceReceiveCents }],
      }),
    'storage.store': (command) => move('STORE', command),
    'storage.retrieve': (command) => move('RETRIEVE', command),
  } satisfies Handlers;
}
