import type { AskEngine } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter, ListingFilter } from '#shared/commands/types.ts';
import { readGroups } from '../holdings/groups.ts';

type ListingSearch = CommandOf<'listings.page' | 'listings.summary'>;
type HoldingSearch = CommandOf<
  'inventory.page' | 'inventory.groups' | 'inventory.positions' | 'selection.matching'
>;
type Band = NonNullable<InventoryFilter['wearBands']>[number];

// A host refuses more than these. The game has more kinds, and more float ranges.
const MOST_KINDS = 20_000;
const MOST_BANDS = 64;

const LARGEST_PAGE = 250;

/** Of all copies of a kind. Where none has a float, the lowest is above the highest. */
interface FloatRange {
  lowest: number;
  highest: number;
}

/** The same search. Where it names too much of the game, it names of that only what there is. */
export async function withinBounds<Command extends HoldingSearch | ListingSearch>(
  command: Command,
  ask: AskEngine,
): Promise<Command> {
  const named: Pick<InventoryFilter, 'matchKeys' | 'wearBands'> = command.filter ?? {};
  const { matchKeys, wearBands, ...others } = named;
  const isWithin = (matchKeys?.length ?? 0) <= MOST_KINDS && (wearBands?.length ?? 0) <= MOST_BANDS;
  if (isWithin) return command;
  const kinds = new Map<string, FloatRange>();
  const isListing = command.type === 'listings.page' || command.type === 'listings.summary';
  const read = isListing ? readListings : readHoldings;
  // What has no float lies in no band.
  const asked = wearBands ? { minWear: 0, ...others } : others;
  for (const { matchKey, minWear, maxWear } of await read(command.accountIds, asked, ask)) {
    const { lowest, highest } = kinds.get(matchKey) ?? { lowest: 1, highest: 0 };
    kinds.set(matchKey, {
      lowest: Math.min(lowest, minWear ?? 1),
      highest: Math.max(highest, maxWear ?? 0),
    });
  }
  const filter = {
    ...others,
    ...(matchKeys && { matchKeys: matchKeys.filter((key) => kinds.has(key)) }),
    ...(wearBands && { wearBands: fewerBands(wearBands, kinds) }),
  };
  return { ...command, filter };
}

async function readHoldings(accountIds: string[], filter: InventoryFilter, ask: AskEngine) {
  const groups = await readGroups(
    (command) => ask({ ...command, pageSize: LARGEST_PAGE }),
    accountIds,
    filter,
  );
  if (groups.kind === 'page') return groups.rows;
  throw new Error(
    groups.kind === 'stale-page'
      ? 'The inventory kept changing while it was being searched. Try again in a moment.'
      : 'This search is too wide for the engine host. Narrow it with a name, a weapon or a collection.',
  );
}

async function readListings(accountIds: string[], filter: ListingFilter, ask: AskEngine) {
  const kinds = [];
  let cursor: string | null | undefined;
  while (cursor !== null) {
    const command: CommandOf<'listings.page'> = {
      type: 'listings.page',
      accountIds,
      filter,
      pageSize: LARGEST_PAGE,
      ...(cursor && { cursor }),
    };
    const page = await ask(command);
    if (page.kind !== 'page') {
      throw new Error(
        'The listings changed while they were being searched. Try again in a moment.',
      );
    }
    for (const { matchKey, paintWear } of page.rows) {
      kinds.push({ matchKey, minWear: paintWear, maxWear: paintWear });
    }
    cursor = page.nextCursor;
  }
  return kinds;
}

/**
 * Bands that select the same copies. Kinds of which all copies lie within their bands can share one. It
 * would also select a copy that comes in the same moment, so each band stays while there is room.
 */
function fewerBands(bands: readonly Band[], kinds: ReadonlyMap<string, FloatRange>): Band[] {
  const met = onlyWhere(bands, (band, key) => {
    const { lowest, highest } = kinds.get(key) ?? { lowest: 1, highest: 0 };
    return lowest <= highest && lowest <= band.maxWear && highest >= band.minWear;
  });
  if (met.length <= MOST_BANDS) return met;
  const isWhole = (band: Band, key: string) => {
    const { lowest = 0, highest = 1 } = kinds.get(key) ?? {};
    return lowest >= band.minWear && highest <= band.maxWear;
  };
  const whole = onlyWhere(met, isWhole).flatMap(({ matchKeys }) => matchKeys);
  const split = onlyWhere(met, (band, key) => !isWhole(band, key));
  if (split.length >= MOST_BANDS) {
    throw new Error(
      'This float search covers more skins than the engine host takes at once. Narrow it with a name, a weapon or a collection.',
    );
  }
  return [{ matchKeys: whole, minWear: 0, maxWear: 1 }, ...split];
}

function onlyWhere(bands: readonly Band[], isWanted: (band: Band, key: string) => boolean): Band[] {
  return bands.flatMap((band) => {
    const matchKeys = band.matchKeys.filter((key) => isWanted(band, key));
    return matchKeys.length > 0 ? [{ ...band, matchKeys }] : [];
  });
}
