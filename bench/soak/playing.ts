import { openPurchases } from '#engine/db/purchases/purchases.ts';
import { misplaced } from '#engine/db/work/place-for.ts';
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { STORAGE_UNIT } from '#sandbox/steam/items.ts';
import { Owner } from '#sandbox/steam/owner.ts';
import type { Area } from './area.ts';

const EVENING_MS = 2 * 3_600_000;
const MOST_UNITS = 5;

// A sale that Steam takes back brings its item home, so that was gone indeed.
const GIVEN_UP = `
  SELECT hop.kind || ' ' || hop.id FROM work_step AS hop
  JOIN item ON item.account_id = hop.account_id AND item.local_id = hop.local_id
  WHERE hop.state = 'FAILED' AND hop.reason = ? AND item.location <> 'MISSING' AND NOT EXISTS (
    SELECT 1 FROM venue_order AS sale
    WHERE sale.account_id = item.account_id AND sale.local_id = item.local_id
      AND sale.side = 'SELL' AND sale.state IN ('ENDED_FILLED', 'ENDED_VOIDED_BY_VENUE')
  )`;

/** The owners play in the evenings, and change by hand what the desk is working on. */
export const playing: Area = ({ rig, pick, random, fault }) => {
  const { world } = rig;
  // Sources differ about what becomes of an item that is for sale, so both happen.
  for (const [at, { accountName }] of world.state.accounts.entries()) {
    world.market.account(accountName).keepsItems = at % 2 === 1;
  }
  const ownerOf = ({ accountName }: SteamAccount) => new Owner(world.steam, accountName);
  const loose = ({ items }: SteamAccount) =>
    items.filter(({ defIndex, casketId }) => defIndex !== STORAGE_UNIT && casketId === null);
  const units = ({ items }: SteamAccount) =>
    items.filter(({ defIndex }) => defIndex === STORAGE_UNIT);

  const act = (account: SteamAccount) => {
    const owner = ownerOf(account);
    const item = pick(loose(account))?.id;
    const stored = pick(account.items.filter(({ casketId }) => casketId !== null))?.id;
    const unit = pick(units(account))?.id;
    const deeds = [
      item && (() => owner.sticker(item)),
      item && (() => owner.name(item, 'Lucky')),
      item && unit && (() => owner.store(item, unit)),
      item && random() < 0.3 && (() => owner.open(item)),
      stored && (() => owner.fetch(stored)),
      // What Steam left unanswered is proven by counting, and would be taken for this one.
      units(account).length < MOST_UNITS &&
        openPurchases(rig.database, account.accountName).length === 0 &&
        (() => owner.name(owner.buyUnit(), `Box ${units(account).length}`)),
    ].filter((deed) => typeof deed === 'function');
    pick(deeds)?.();
  };

  const evening = async (account: SteamAccount) => {
    const owner = ownerOf(account);
    owner.play(true);
    for (let passedMs = 0; passedMs < EVENING_MS; ) {
      const pauseMs = random() * 0.3 * EVENING_MS;
      await world.clock.sleep(pauseMs);
      passedMs += pauseMs;
      act(account);
    }
    owner.play(false);
  };

  return {
    moves: {
      'the owner plays': {
        weight: 1,
        play(account) {
          if (account.playingElsewhere !== null) return;
          evening(account).catch((error) => fault(`an evening broke: ${error.stack}`));
        },
      },
      'the owner changes an item': { weight: 4, play: act },
    },
    // Where every item lies is for the judge of the storage units.
    judge: () =>
      rig.database.raw
        .prepare<[string], string>(GIVEN_UP)
        .pluck()
        .all(misplaced({ location: 'MISSING' }))
        .map((hop) => `${hop} gave its item up as gone, and it is there`),
  };
};
