/*
 * Sends items between own accounts through the desk, mixes in strangers' offers, and checks that
 * offers, items and ledgers come out right. Setup fills the accounts with new items, half of them
 * recognisable skins, and puts two listeners on the simulated web. One listener counts requests to
 * send an offer, for the judge to hold against recorded attempts, and the other reports a wrongly
 * accepted offer at once. The moves submit, confirm, cancel and disturb transfers, and winding
 * down answers what still waits. Four separate checks then compare the world with the desk's
 * record.
 */
import { Ledger } from '#engine/db/ledger/ledger.ts';
import { TransferBatches } from '#engine/db/trades/transfer-batches.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { float, isFreeItem, STORAGE_UNIT, steamItem } from '#sandbox/steam/items.ts';
import { isLive, movesOf, OFFER, OTHER_GOODS, TRADE } from '#sandbox/steam/trades/state.ts';
import { STRANGER } from '#sandbox/steam/trades/trades.ts';
import { json } from '#sandbox/web/simulated-web.ts';
import type { Area } from './area.ts';

const HOUR_MS = 60 * 60_000;
/**
 * PAINT is the value stored under attribute 6, while SEED and WEAR are themselves attribute keys.
 */
const PAINT = 44;
const SEED = 7;
const WEAR = 8;
const STORED_AT_FIRST = 60;
/**
 * Far from the ids that the listings area hands out from 70,000,001 upwards, so new items of the
 * two areas do not share an id.
 */
const FIRST_ASSET_ID = 64_000_000_000;

const TRANSFERS = "SELECT id FROM command WHERE kind = 'ACCOUNT_TRANSFER'";

/** How often an offer with this message was sent, as the record has it. */
const ATTEMPTS = `
  SELECT COUNT(*) FROM attempt JOIN action ON action.id = attempt.action_id
  WHERE kind = 'trade.send' AND params_json ->> '$.message' = @message
    OR kind = 'CSFLOAT_SEND' AND @message = 'CSFloat Trade Offer Ref #' || (params_json ->> '$.tradeId')`;

/** Transfers between own accounts, and offers of strangers beside them. */
export const transfers: Area = ({ rig, ask, pick, random, commandId, fault }) => {
  const { trades, steam, state } = rig.world;
  const batches = () => new TransferBatches(rig.database);
  let made = 0;
  /** Every other one is a skin that its pattern tells from all others, whatever id it takes. */
  const newItem = (casketId: string | null = null) => {
    // Counting first makes item 1 a skin with id 64000000001 and seed 1, and item 2 a plain one.
    // The wear is the same for all, so the seed is what tells the skins apart.
    made += 1;
    const id = String(FIRST_ASSET_ID + made);
    const attributes = { 6: float(PAINT), [SEED]: float(made), [WEAR]: float(0.2) };
    return made % 2
      ? steamItem(id, 7, { casketId, attributes })
      : steamItem(id, 4001, { casketId });
  };
  for (const { items } of state.accounts) {
    const unit = items.find(({ defIndex }) => defIndex === STORAGE_UNIT);
    // Sixty in a row make 30 skins and 30 plain items per account. Without a unit the undefined id
    // falls back to the parameter's default of null.
    items.push(...Array.from({ length: STORED_AT_FIRST }, () => newItem(unit?.id)));
  }
  const freeItemsOf = ({ items }: SteamAccount) =>
    items.filter((item) => isFreeItem(item, trades.nowMs()));
  const someOf = ({ accountName: accountId }: SteamAccount) => {
    // The account is looked up afresh, since its items may have changed since the turn began.
    const free = freeItemsOf(steam.account(accountId));
    const picked = Array.from({ length: 1 + Math.floor(random() * 3) }, () => pick(free)?.id ?? '');
    // The choice is made from Steam's items but sent with the desk's local ids, so an item that
    // the desk does not know yet is dropped.
    return [...new Set(picked)].flatMap((assetId) => {
      const item = rig.database.itemByAssetId(accountId, assetId);
      return item ? [{ accountId, localId: item.local_id }] : [];
    });
  };
  const cancel = ({ command_id, account_id }: { command_id: string; account_id: string }) =>
    ask({ type: 'transfer.cancel', commandId: command_id, accountId: account_id });

  /** How often the desk has asked Steam for an offer, by its message, which names its transfer or sale. */
  const requests = new Map<string, number>();
  // Counts by message, whichever account sends it. judgeRequests later compares these counts with
  // the attempts on record.
  rig.world.web.listeners.add(({ route, body }) => {
    if (route !== 'trade-send') return;
    const message = new URLSearchParams(body).get('tradeoffermessage') ?? '';
    requests.set(message, (requests.get(message) ?? 0) + 1);
  });
  rig.world.web.listeners.add(({ route, captures: [offerId] }) => {
    const offer = trades.state.offers.find(({ id }) => id === offerId);
    if (route !== 'trade-accept' || offer === undefined) return;
    // A proper transfer asks nothing of the receiving account and comes from one of the own
    // accounts. Breaking either rule is a fault.
    if (offer.recipientGives.length > 0 || !steam.accountOf(offer.senderId)) {
      fault(`offer ${offerId}, which is no transfer, was accepted`);
    }
  });

  return {
    moves: {
      transfer: {
        weight: 4,
        play(destination) {
          const others = state.accounts.filter((account) => account !== destination);
          // In 30% of turns all other accounts give at once, which puts several senders under one
          // command id.
          const sources = random() < 0.3 ? others : [pick(others) ?? destination];
          for (const { accountName } of sources) {
            // Two new items in a row are one skin and one plain item, so the sources do not run
            // dry.
            for (let more = 0; more < 2; more += 1) steam.give(accountName, newItem());
          }
          const destinationAccountId = destination.accountName;
          const accountIds = sources.map(({ accountName }) => accountName);
          const id = commandId();
          // As the window does it: read first, and go on whatever came of that.
          const submit = () => {
            // Chosen only after the refresh has settled, because what is free may change while it
            // runs.
            const members = sources.flatMap(someOf);
            if (members.length === 0) return;
            ask({ type: 'transfer.submit', commandId: id, destinationAccountId, members });
          };
          rig
            .send({ type: 'transfer.refresh', destinationAccountId, accountIds })
            .then(submit, submit);
        },
      },
      'answer an offer on the phone': {
        weight: 5,
        play() {
          const waiting = state.accounts.flatMap(({ accountName }) =>
            trades.confirmations(accountName),
          );
          for (const { id } of waiting) {
            if (random() < 0.9) trades.confirm(id);
            else trades.deny(id);
          }
        },
      },
      'cancel a transfer': {
        weight: 1,
        play({ accountName }) {
          const batch = pick(batches().open());
          // Also covers the case that no batch is open. As the batch is drawn from all accounts,
          // many turns end here without doing anything.
          if (batch?.account_id !== accountName) return;
          // The cancel names one account's batch, while the stop names the whole command.
          if (random() < 0.5) cancel(batch);
          else ask({ type: 'command.stop', commandId: batch.command_id });
        },
      },
      'no offer can be accepted for an hour': {
        weight: 1,
        play() {
          const { web } = rig.world;
          const unwell = { strError: 'There was an error accepting this trade offer. (28)' };
          // A count of 1000 is meant to outlast the hour, so that it is the mend below that ends
          // the trouble.
          web.arrange('trade-accept', pick(['lost', 'down', json(unwell, 500)]) ?? 'lost', 1000);
          void rig.clock.sleep(HOUR_MS).then(() => web.mend('trade-accept'));
        },
      },
      'a stranger offers': {
        weight: 1,
        play({ accountName }) {
          // With the words of a transfer, to see whether the desk falls for them.
          const message = `Kestrova transfer ${pick(batches().open())?.command_id}`;
          const { id } = trades.send({
            from: STRANGER,
            to: accountName,
            gives: [newItem()],
            message,
          });
          // Half the time the trader takes the gift himself. In the other half it stays open, and
          // the listener on trade-accept reports the desk if it takes it.
          if (random() < 0.5) trades.accept(id);
        },
      },
      'a stranger asks for items': {
        weight: 1,
        play(account) {
          // Only free items outside storage units are asked for, each with a chance of one in
          // five. If none is drawn, no offer is made.
          const asks = freeItemsOf(account)
            .filter(({ casketId }) => casketId === null && random() < 0.2)
            .map(({ id }) => id);
          const terms = { from: STRANGER, to: account.accountName, asks, adds: OTHER_GOODS };
          if (asks.length > 0) trades.send(terms);
        },
      },
    },

    windDown() {
      for (const { accountName } of state.accounts) {
        // Confirms whatever still waits, without the denials of the phone move, so that no offer
        // hangs on an answer.
        for (const { id } of trades.confirmations(accountName)) trades.confirm(id);
      }
      // What the desk has said it cannot send, the trader ends.
      for (const batch of batches().open()) {
        // Known by a reason that begins with "Item". Other open batches are left to finish by
        // themselves.
        if (/^Item/.test(batch.reason ?? '')) cancel(batch);
      }
    },

    judge: () => [
      ...judgeBatches(rig),
      ...judgeRequests(rig, requests),
      ...judgeSkins(rig),
      ...judgeLedgers(rig),
    ],
  };
};

/**
 * A batch makes another offer only where an item spoiled the one before, and is delivered exactly when
 * Steam has traded its offer. One that was taken back may have been seen delivered before or not.
 */
function judgeBatches({ database, world }: EngineRig): string[] {
  const commandIds = database.raw.prepare(TRANSFERS).pluck().all() as string[];
  const batches = commandIds.flatMap((id) => new TransferBatches(database).batches(id));
  return batches.flatMap(({ command_id, account_id, state }) => {
    const { steamId64 } = world.steam.account(account_id);
    // The sender is checked as well as the message, because a stranger may copy the words of a
    // transfer and other accounts may send under the same command id.
    const offers = world.trades
      .offers(account_id)
      .filter(({ senderId, message }) => senderId === steamId64 && message.endsWith(command_id));
    const isTraded = offers.some((offer) => offer.state === OFFER.accepted);
    const isTakenBack = world.trades.state.trades.some(
      ({ id, status }) => status === TRADE.reversed && offers.some(({ tradeId }) => tradeId === id),
    );
    // Offers spoiled by an item do not count, so invalidItems followed by accepted is fine and two
    // accepted ones are not. No offer at all passes too.
    const isOnlyOne = offers.filter((offer) => offer.state !== OFFER.invalidItems).length <= 1;
    // DONE needs an accepted offer, and any other state needs there to be none. The exception is
    // FAILED with an accepted offer whose trade was reversed.
    const isEnded = isTraded === (state === 'DONE') || (isTakenBack && state === 'FAILED');
    const isRight = isOnlyOne && isEnded && !offers.some(isLive);
    const states = offers.map((offer) => offer.state).join();
    return isRight
      ? []
      : [`transfer ${command_id} of ${account_id} is ${state}; offers: [${states}]`];
  });
}

/** Steam is asked for an offer only by an attempt on record. */
function judgeRequests({ database }: EngineRig, requests: ReadonlyMap<string, number>): string[] {
  // The query knows two kinds of message, those stored with a trade.send and those built from the
  // tradeId of a CSFLOAT_SEND.
  const attemptsOf = database.raw.prepare<[object], number>(ATTEMPTS).pluck();
  return [...requests].flatMap(([message, times]) => {
    const attempts = attemptsOf.get({ message }) ?? 0;
    // Fewer requests than attempts are no fault, as an attempt may end before it reaches Steam.
    return times > attempts
      ? [`the offer "${message}" was sent ${times} times in ${attempts} attempts`]
      : [];
  });
}

/** The record has each skin on one account at most, and on the one that has it. */
function judgeSkins({ database, world }: EngineRig): string[] {
  // A skin is written as its seed and wear, its asset id and its account, so a stale id or a wrong
  // account shows up as a difference.
  const owned = world.state.accounts.flatMap(({ accountName, items }) =>
    items
      .filter(({ attributes }) => attributes[6] === float(PAINT))
      .map(
        ({ id, attributes }) =>
          `${attributes[SEED]}:${attributes[WEAR]} as ${id} with ${accountName}`,
      ),
  );
  const recorded = world.state.accounts.flatMap(({ accountName }) =>
    database
      .items(accountName)
      // What is for sale may be with the market.
      .filter((item) => item.paint_index === PAINT && item.location !== 'MISSING')
      .filter((item) => item.end_reason === null)
      .map(({ asset_id, paint_seed, paint_wear }) => {
        // The recorded numbers go through the same float as the items' attributes, otherwise equal
        // skins could be written differently.
        const looks = `${float(paint_seed ?? 0)}:${float(paint_wear ?? 0)}`;
        return `${looks} as ${asset_id} with ${accountName}`;
      }),
  );
  // Keeps the part before the first space, the seed and wear, which stays the same when a trade
  // changes the id. A look that already occurred earlier in the list marks a skin recorded twice.
  const looks = recorded.map((skin) => skin.split(' ')[0]);
  return [
    ...differences(owned, recorded).map((fault) => `skin ${fault}`),
    ...recorded
      .filter((_, at) => looks.indexOf(looks[at]) < at)
      .map((skin) => `skin ${skin} is on two accounts`),
  ];
}

/** Each item of each trade is in the ledger of both sides. What it never saw go need not come back in it. */
function judgeLedgers({ database, world }: EngineRig): string[] {
  return world.state.accounts.flatMap(({ accountName, steamId64 }) => {
    const rows = new Ledger(database).economicEvents(accountName);
    // A trade that undoes another is expected in the ledger only if the ledger has a row for the
    // one it undoes.
    const traded = world.trades
      .history(accountName)
      .filter(({ status }) => status === TRADE.complete)
      .filter(({ undoes }) => !undoes || rows.some((row) => row.trade_id === undoes))
      .flatMap((trade) =>
        movesOf(trade).map(
          ({ item, fromId }) =>
            `trade:${trade.id}:${fromId === steamId64 ? 'GIVE' : 'RECEIVE'}:${item.id}`,
        ),
      );
    const posted = rows
      .filter(({ kind }) => kind.startsWith('TRADE_'))
      .map((row) => row.source_key);
    // Rows of trades whose status lies beyond escrow are set aside, so having posted them before
    // they were undone is no fault. This rests on the numeric order of the TRADE values.
    const undone = world.trades.history(accountName).filter(({ status }) => status > TRADE.escrow);
    const standing = posted.filter((key) => !undone.some(({ id }) => key.includes(id)));
    return differences(traded, standing).map((fault) => `${accountName}: ${fault}`);
  });
}

/**
 * The order of the arguments matters: the world comes first, the desk's record second. Entries are
 * matched by their text and not counted, so a repeated one goes unnoticed here, which is why
 * judgeSkins looks for doubles itself.
 */
function differences(truth: string[], record: string[]): string[] {
  return [
    ...truth.filter((one) => !record.includes(one)).map((one) => `${one} is not on record`),
    ...record.filter((one) => !truth.includes(one)).map((one) => `${one} is only on record`),
  ];
}
