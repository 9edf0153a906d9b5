import type { AskEngine } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter, ListingFilter } from '#shared/commands/types.ts';

type ListingSearch = CommandOf<'listings.page' | 'listings.summary'>;
type HoldingSearch = CommandOf<
  'inventory.page' | 'inventory.groups' | 'inventory.positions' | 'selection.matching'
>;
type Band = NonNullable<InventoryFilter['wearBands']>[number];

// A host refuses more than these. The game has more kinds, and more float ranges.
const MOST_KINDS = 20_000;
const MOST_BANDS = 64;
export const LARGEST_PAGE = 250;

/** The floats of all copies of each kind that there is. */
type Floats = Map<string, number[]>;

/** The same search. Where it names too much of the game, it names of that only what there is. */
export async function withinBounds<Command extends HoldingSearch | ListingSearch>(
  command: Command,
  ask: AskEngine,
): Promise<Command> {
  const named: Pick<InventoryFilter, 'matchKeys' | 'wearBands'> = command.filter ?? {};
  const { matchKeys, wearBands, ...others } = named;
  const isWithin = (matchKeys?.length ?? 0) <= MOST_KINDS && (wearBands?.length ?? 0) <= MOST_BANDS;
  if (isWithin) return command;
  const isListing = command.type === 'listings.page' || command.type === 'listings.summary';
  const read = isListing ? readListings : readHoldings;
  // What has no float lies in no band.
  const asked = wearBands ? { minWear: 0, ...others } : others;
  const floats = await read(command.accountIds, asked, ask);
  const filter = {
    ...others,
    ...(matchKeys && { matchKeys: matchKeys.filter((key) => floats.has(key)) }),
    ...(wearBands && { wearBands: fewerBands(wearBands, floats) }),
  };
  return { ...command, filter };
}

function add(floats: Floats, matchKey: string, more: readonly number[]): void {
  const known = floats.get(matchKey);
  if (known) for (const float of more) known.push(float);
  else floats.set(matchKey, [...more]);
}

async function readHoldings(
  accountIds: string[],
  filter: InventoryFilter,
  ask: AskEngine,
): Promise<Floats> {
  const floats: Floats = new Map();
  for (const accountId of new Set(accountIds)) {
    const held = await ask({ type: 'inventory.positions', accountIds: [accountId], filter });
    if (held.kind === 'needs-filter') {
      throw new Error(
        'This search is too wide for the engine host. Narrow it with a name, a weapon or a collection.',
      );
    }
    for (const row of held.rows) add(floats, row.matchKey, row.floats);
  }
  return floats;
}

async function readListings(
  accountIds: string[],
  { venue, state, ...filter }: ListingFilter,
  ask: AskEngine,
): Promise<Floats> {
  const floats: Floats = new Map();
  let cursor: string | null | undefined;
  while (cursor !== null) {
    const command: CommandOf<'listings.page'> = {
      type: 'listings.page',
      accountIds,
      // A summary counts those of every venue and state.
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
      add(floats, matchKey, paintWear === null ? [] : [paintWear]);
    }
    cursor = page.nextCursor;
  }
  return floats;
}

/** A float range, and how far the copies that it is told for reach in it. */
interface Room {
  minWear: number;
  maxWear: number;
  lowest: number;
  highest: number;
}

/**
 * Bands that select the same copies. Kinds share one that lies within the band of each and holds their
 * copies, so that nothing is selected against the search, not even what comes in the same moment.
 */
function fewerBands(bands: readonly Band[], floats: Floats): Band[] {
  const told: { matchKeys: string[]; room: Room }[] = [];
  for (const { matchKeys, minWear, maxWear } of bands) {
    for (const key of matchKeys) {
      const met = (floats.get(key) ?? []).filter((float) => minWear <= float && float <= maxWear);
      if (met.length === 0) continue;
      const lowest = met.reduce((one, other) => Math.min(one, other));
      const highest = met.reduce((one, other) => Math.max(one, other));
      const own = { minWear, maxWear, lowest, highest };
      const shared = told.find(({ room }) => holdsItsCopies(common(room, own)));
      if (shared) {
        shared.matchKeys.push(key);
        shared.room = common(shared.room, own);
      } else told.push({ matchKeys: [key], room: own });
    }
  }
  if (told.length > MOST_BANDS) {
    throw new Error(
      'This float search covers more skins than the engine host takes at once. Narrow it with a name, a weapon or a collection.',
    );
  }
  return told.map(({ matchKeys, room: { minWear, maxWear } }) => ({ matchKeys, minWear, maxWear }));
}

const holdsItsCopies = ({ minWear, maxWear, lowest, highest }: Room) =>
  minWear <= lowest && highest <= maxWear;

const common = (one: Room, other: Room): Room => ({
  minWear: Math.max(one.minWear, other.minWear),
  maxWear: Math.min(one.maxWear, other.maxWear),
  lowest: Math.min(one.lowest, other.lowest),
  highest: Math.max(one.highest, other.highest),
});
