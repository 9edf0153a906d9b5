import { resolveFilter } from '#catalogue/filters/filters.ts';
import { enrich, enrichListed, type ListedRow } from '#catalogue/naming/rows.ts';
import type { InventoryGroupRow, ItemAccessories } from '#shared/answers/inventory.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';
import { describeAccessories, withAccessories } from '../holdings/accessories.ts';
import { groupPager, nameGroup } from '../holdings/group-list.ts';
import { nameOrder } from '../holdings/name-order.ts';
import { priceOrder } from '../market/pricing.ts';
import type { Answers } from './answers.ts';
import { changeRows, withFilter } from './rows.ts';
import type { ShellServices } from './services.ts';

/** Holdings are searched for and put in order by names and prices, which the engine does not know. */
export function inventoryAnswers(services: ShellServices) {
  const { engineHost, catalogue, holdingsCounts, lookUpMisses } = services;
  const ask = engineHost.invoke.bind(engineHost);

  const pageGroups = groupPager(catalogue, ask);

  let lastFilter: { asked: string; resolved: InventoryFilter | undefined } | null = null;
  /** A chip can stand for most of the catalogue, so later pages keep what it meant for the first. */
  async function resolved<Command extends { filter?: InventoryFilter; cursor?: string | null }>(
    command: Command,
  ): Promise<Command> {
    // What nobody searches has no need of an index, and at the start it would wait for one.
    if (command.filter?.chips?.length) await catalogue.prepare();
    const asked = JSON.stringify(command.filter ?? {});
    if (!command.cursor || lastFilter?.asked !== asked) {
      lastFilter = { asked, resolved: resolveFilter(catalogue.catalogue, command.filter) };
    }
    return withFilter(command, lastFilter.resolved);
  }

  let cachedKeyOrder: { view: string; keyOrder: string[]; unpricedKinds?: number } | null = null;
  /** A view's later pages keep the order that its first page was given. */
  async function ordered(page: CommandOf<'inventory.page'>): Promise<CommandOf<'inventory.page'>> {
    const { sort, accountIds, filter, cursor } = page;
    if (sort !== 'name' && sort !== 'price') return page;
    const view = JSON.stringify([sort, accountIds, filter]);
    if (!cursor || cachedKeyOrder?.view !== view) {
      const known = holdingsCounts.known(accountIds);
      cachedKeyOrder =
        sort === 'name'
          ? { view, keyOrder: await nameOrder(catalogue, ask, known, accountIds, filter) }
          : { view, ...(await priceOrder(services, accountIds, filter)) };
    }
    return { ...page, sort: sort === 'name' ? 'keys' : 'kinds', keyOrder: cachedKeyOrder.keyOrder };
  }

  /** A kind that came before the counts knew of it would stand behind all that has a place in the order. */
  async function pageInOrder(asked: CommandOf<'inventory.page'>) {
    const first = await ordered(asked);
    const order = cachedKeyOrder;
    const answer = await engineHost.invoke(first);
    if (answer.kind !== 'page') return answer;
    if (asked.sort === 'price') return { ...answer, unpricedKinds: order?.unpricedKinds };
    if (asked.sort !== 'name' || asked.cursor) return answer;
    if (!holdingsCounts.disagreeWith(asked.accountIds, answer.itemsRevisions)) return answer;
    // The engine counts all that one changed account holds sooner than what a view shows of every one.
    await holdingsCounts.get(asked.accountIds);
    const anew = await ordered(asked);
    const placed = new Set(first.keyOrder);
    if (anew.keyOrder?.some((key) => !placed.has(key))) return engineHost.invoke(anew);
    cachedKeyOrder = order;
    return answer;
  }

  return {
    'inventory.page': async (command) => {
      const answer = await pageInOrder(await resolved(command));
      if (answer.kind !== 'page') return answer;
      const { accessories, ...page } = answer;
      return { ...page, rows: await describeItems(services, page.rows, accessories) };
    },
    'inventory.groups': async (command) => {
      const asked = await resolved(command);
      const name = command.sort ? nameGroup : enrich<InventoryGroupRow>;
      return changeRows(await (command.sort ? pageGroups(asked) : ask(asked)), (rows) => {
        lookUpMisses();
        return rows.map((row) => name(catalogue, row));
      });
    },
    'inventory.positions': async (command) => engineHost.invoke(await resolved(command)),
    'selection.matching': async (command) => {
      await catalogue.prepare();
      const filter = resolveFilter(catalogue.catalogue, command.filter) ?? {};
      return engineHost.invoke({ ...command, filter });
    },
    'inventory.accessories': ({ accountId, localIds }) => {
      lookUpMisses();
      return readAccessories(services, accountId, localIds);
    },
  } satisfies Answers;
}

type ItemOfAccount = ListedRow & { accountId: string; localId: string | null };

/**
 * Gives single items their names, their pictures and what is applied to them. Unless the engine has
 * told that with them, it is asked for it.
 */
export function describeItems<Row extends ItemOfAccount>(
  services: ShellServices,
  rows: readonly Row[],
  told?: readonly ItemAccessories[],
) {
  services.lookUpMisses();
  return withAccessories(
    rows.map((row) => enrichListed(services.catalogue, row)),
    async (accountId, localIds) => {
      const own = told?.filter(({ localId }) => localIds.includes(localId));
      return own
        ? describeAccessories(services, own)
        : readAccessories(services, accountId, localIds);
    },
  );
}

async function readAccessories(services: ShellServices, accountId: string, localIds: string[]) {
  const { engineHost } = services;
  const answer = await engineHost.invoke({ type: 'inventory.accessories', accountId, localIds });
  return describeAccessories(services, answer);
}
