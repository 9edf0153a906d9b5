import type { Surface } from '#engine/db/reads/surfaces.ts';
import type { ChangeKind } from '#engine/db/work/change-kinds.ts';
import { countMembers, FEW_ITEMS } from '#engine/db/work/members.ts';
import type { EngineContext } from '../context.ts';
import type { PersonReads } from '../person-reads.ts';
import { isDelivering } from '../refresh/status.ts';
import type { Services } from '../services.ts';
import type { Handlers } from './handlers.ts';
import { readOutcome } from './read-outcome.ts';

/** What commands ask of Steam's sites. Those that only move items ask the game. */
const ASKED_OF_STEAM: Readonly<Record<string, ChangeKind | undefined>> = {
  LIST: 'CREATE_SELL_LISTING',
  RELIST: 'CREATE_SELL_LISTING',
  REPRICE: 'UPDATE_SELL_LISTING_PRICE',
  DELIST_TO_STORE: 'REMOVE_SELL_LISTING',
};

/** Reading the venues now, and how the engine keeps its accounts current. */
export function refreshHandlers(
  services: Pick<Services, 'reads' | 'csfloatAccount' | 'sessions' | 'commands'>,
  person: PersonReads,
  { database, governors }: Pick<EngineContext, 'database' | 'governors'>,
) {
  const { reads, csfloatAccount, sessions, commands } = services;
  const readBook = async (accountId: string, surface: Surface) => {
    const result = await person.read(accountId, surface);
    // A walk that broke off still showed the orders it got to.
    return result.kind === 'observed' || result.reason === 'incomplete';
  };
  const refreshBuyOrders = async (accountId: string, venue: 'STEAM' | 'CSFLOAT' | null) => {
    const done: { STEAM?: boolean; CSFLOAT?: boolean } = {};
    if (venue !== 'CSFLOAT') done.STEAM = await readBook(accountId, 'steam-market');
    if (venue !== 'STEAM') {
      const { status } = csfloatAccount.status(accountId);
      done.CSFLOAT = status !== 'NOT_CONNECTED' && status !== 'DISCONNECTED';
      if (done.CSFLOAT) {
        await person.read(accountId, 'csfloat-account-status');
        done.CSFLOAT = await readBook(accountId, 'csfloat-buy-orders');
      }
    }
    return done;
  };
  const refresh = async (accountId: string) => {
    const { steam } = await sessions.connection(accountId);
    // Its person may have mended what Steam refused the last logon for, and may not want it in the game.
    if (steam.kind === 'signed-out' && !sessions.isSignedOut(accountId)) {
      await sessions.connect(accountId, { cs2: sessions.supervises(accountId) });
    }
    return person.refresh(accountId);
  };
  const isShown = (id: string) => reads.refreshStatus(id).tier === 'ACTIVE';
  /** Asked at each turn: one may sign out while others are read, and its trader turn to another. */
  function* stillKept(accountIds: string[]): Iterable<string> {
    for (let left = accountIds; left.length > 0; ) {
      const next = left.find(isShown) ?? left.find((id) => isDelivering(database, id)) ?? left[0];
      left = left.filter((id) => id !== next);
      if (next !== undefined && reads.keptCurrent().includes(next)) yield next;
    }
  }
  /** Not while Steam turns it away, which may last for hours. */
  const isBulkOnSteam = (commandId: string) => {
    const asked = ASKED_OF_STEAM[database.command(commandId)?.kind ?? ''];
    if (asked === undefined || countMembers(database, commandId) <= FEW_ITEMS) return false;
    return governors.steamRests.kindRestsUntilMs(asked) === null;
  };

  return {
    'buyOrders.refresh': ({ accountIds, venue }) =>
      eachInTurn(accountIds, (id) => refreshBuyOrders(id, venue)),
    'refresh.now': ({ accountIds }) => eachInTurn(stillKept(accountIds), refresh),
    'refresh.resume': () =>
      eachInTurn(stillKept(reads.keptCurrent()), (id) => person.refresh(id, { unasked: true })),
    'refresh.status': ({ accountIds }) =>
      accountIds.map((id) => ({
        ...reads.refreshStatus(id),
        needsSteam: commands.sending(id).some(isBulkOnSteam),
        isDelivering: isDelivering(database, id),
      })),
    'refresh.scope': ({ accountIds }) => {
      reads.setActiveAccounts(accountIds);
      return { kind: 'scoped', accountIds };
    },
    'market.sync': async ({ accountId }) =>
      readOutcome(await person.read(accountId, 'steam-market')),
    'market.history': ({ accountId }) => person.observe(accountId, 'steam-market-history'),
    'wallet.sync': ({ accountId }) => person.observe(accountId, 'steam-wallet'),
    'trades.sync': async ({ accountId }) => ({
      offers: readOutcome(await person.read(accountId, 'steam-trade-offers')),
      history: readOutcome(await person.read(accountId, 'steam-trade-history')),
    }),
  } satisfies Handlers;
}

/** One account after another, so that they do not crowd each other's reads. */
async function eachInTurn<Answer>(
  accountIds: Iterable<string>,
  ask: (accountId: string) => Promise<Answer>,
): Promise<Record<string, Answer>> {
  const answers: [string, Answer][] = [];
  for (const accountId of accountIds) answers.push([accountId, await ask(accountId)]);
  return Object.fromEntries(answers);
}
