import { openPurchases } from '#engine/db/purchases/purchases.ts';
import { misplaced } from '#engine/db/work/place-for.ts';
import { Dice } from '#sandbox/dice.ts';
import { Player } from '#sandbox/life/player.ts';
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { movesOf, TRADE, type Trade } from '#sandbox/steam/trades/state.ts';
import type { Area } from './area.ts';
import { Wishes } from './wishes.ts';

const EVENING_MS = 2 * 3_600_000;

const LATE_RETURN_MS = 3 * 3_600_000;

// A sale or a trade that is taken back brings its item home, so that was gone indeed.
const GIVEN_UP = `
  SELECT hop.kind || ' ' || hop.id FROM work_step AS hop
  JOIN item ON item.account_id = hop.account_id AND item.local_id = hop.local_id
  WHERE hop.state = 'FAILED' AND hop.reason = ? AND item.location <> 'MISSING' AND NOT EXISTS (
    SELECT 1 FROM venue_order AS sale
    WHERE sale.account_id = item.account_id AND sale.local_id = item.local_id
      AND sale.side = 'SELL' AND sale.state IN ('ENDED_FILLED', 'ENDED_VOIDED_BY_VENUE')
  ) AND NOT EXISTS (
    SELECT 1 FROM trade_line AS line JOIN executed_trade AS trade USING (account_id, trade_id)
    WHERE line.account_id = item.account_id AND line.asset_id = item.asset_id AND trade.status = 'REVERSED'
  )`;

/** The owners play in the evenings, and change by hand what the desk is working on. */
export const playing: Area = ({ rig, random, pick, fault }) => {
  const { world } = rig;
  // Sources differ about what becomes of an item that is for sale, so both happen.
  for (const [at, { accountName }] of world.state.accounts.entries()) {
    world.market.account(accountName).keepsItems = at % 2 === 1;
  }
  const wishes = new Wishes(rig);
  const playerOf = ({ accountName }: SteamAccount) =>
    new Player(world, accountName, new Dice(Math.floor(random() * 2 ** 32)));

  let isNight = false;
  const act = (player: Player, { accountName }: SteamAccount): string | undefined => {
    if (isNight) return undefined;
    // What Steam left unanswered is proven by counting, and a unit would be taken for this one.
    const moved = player.act(openPurchases(rig.database, accountName).length === 0);
    if (moved !== undefined) wishes.movedByHand(moved);
    return moved;
  };
  const evening = async (account: SteamAccount) => {
    const player = playerOf(account);
    const moved: (string | undefined)[] = [];
    await player.play(EVENING_MS, () => moved.push(act(player, account)));
    // Until now nobody could tell the desk, whatever it was asked for meanwhile.
    for (const id of moved) if (id !== undefined) wishes.movedByHand(id);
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
      'the owner changes an item': {
        weight: 4,
        play: (account) => act(playerOf(account), account),
      },
      'a trade is taken back': {
        weight: 1,
        play({ accountName }) {
          const { csfloat, trades } = world;
          const canBeTakenBack = ({ status, settlesMs }: Trade) =>
            status === TRADE.complete && settlesMs !== null && settlesMs > trades.nowMs();
          const trade = pick(trades.history(accountName).filter(canBeTakenBack));
          const ofCsfloat = csfloat
            .account(accountName)
            .trades.flatMap((sale) => csfloat.offersOf(accountName, sale));
          // What then becomes of a sale is CSFloat's to say.
          if (!trade || ofCsfloat.some(({ tradeId }) => tradeId === trade.id)) return;
          trades.reverse(trade.id);
          for (const { item } of movesOf(trade)) wishes.movedByHand(item.id);
        },
      },
      'Steam gives back late, or in time again': {
        weight: 1,
        play({ accountName }) {
          const market = world.market.account(accountName);
          if (!market.keepsItems) return;
          market.returnsAfterMs = market.returnsAfterMs === 0 ? LATE_RETURN_MS : 0;
        },
      },
    },
    windDown() {
      isNight = true;
      for (const account of world.state.accounts) {
        if (account.playingElsewhere !== null) playerOf(account).leave();
      }
    },
    // Where the record has every item is for the judge of the storage units.
    judge: () => [
      ...rig.database.raw
        .prepare<[string], string>(GIVEN_UP)
        .pluck()
        .all(misplaced({ location: 'MISSING' }))
        .map((hop) => `${hop} gave its item up as gone, and it is there`),
      ...wishes.unmet(),
    ],
  };
};
