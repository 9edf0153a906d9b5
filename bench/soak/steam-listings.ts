/*
 * Plays market traders against the simulated Steam at random and reports where the desk goes
 * wrong. Building the area first gives the accounts differing settings and currencies, then
 * returns weighted moves. Some moves send the desk commands chosen from its own book, others act
 * on the Steam side directly, as a browser, a phone or a buyer would. Ids of submitted commands
 * gather in one list, from which later steps take the one to stop. The judge shares the asked
 * prices with the moves and is told of listings made or repriced in the browser.
 */
import type { SteamAccount } from '#sandbox/steam/accounts.ts';
import { isFreeItem, rifle, STORAGE_UNIT } from '#sandbox/steam/items.ts';
import { ODD_ANSWERS } from '#sandbox/steam/market/routes.ts';
import { priceStepsOf } from '#sandbox/steam/market/state.ts';
import type { CommandOf } from '#shared/commands/types.ts';
import type { Area } from './area.ts';
import { AskedPrices } from './asked-prices.ts';
import { ListingsJudge } from './steam-listings-judge.ts';
import { UNANSWERED, UNANSWERED_MS } from './unanswered.ts';

type Submit = CommandOf<'command.submit'>;

const DOLLAR = 1;
const YEN = 8;

const PRICES_REFUSED_WITH = [2, 11, 80];
const PRICES_REFUSED_MS = 6 * 3_600_000;

/** After so many sales Steam puts the next three off. */
const SALES_BEFORE_PAUSE = 15;

/** So long at most it takes a trader to see that he has mistyped a price. */
const SEEN_WITHIN_MS = 10 * 60_000;

/** Listings on the Community Market: made, repriced, taken off and sold, on the desk and beside it. */
export const steamListings: Area = ({ rig, ask, pick, random, commandId, fault }) => {
  const { market, steam, web } = rig.world;
  const prices = new AskedPrices(random);
  const judge = new ListingsJudge(rig, prices, fault);
  const recent: string[] = [];
  let lastAssetId = 70_000_000;

  for (const [index, accountId] of rig.accountIds.entries()) {
    const { confirms, wallet, asked } = market.account(accountId);
    // Not only in a long run does Steam put changes off.
    Object.assign(asked, { sales: 12, prices: 12 });
    // The two settings repeat at different lengths, so six accounts cover all pairings: index 0
    // has listings true with phone, 1 false with email, 2 true with null, 3 false with phone. The
    // accounts with null are also the ones with a yen wallet.
    confirms.listings = index % 2 === 0;
    confirms.lowerPrices = (['phone', 'email', null] as const)[index % 3] ?? null;
    wallet.maxBalanceCents = 1_000_000_000;
    // Its prices go up in whole units.
    if (index % 3 === 2) wallet.currency = YEN;
  }

  /** Mostly one, up to four. */
  const some = <Choice>(choices: readonly Choice[]): Choice[] => {
    // Cubing the draw favours small counts: 0.5 gives 1 + floor(0.5) = 1 pick, 0.9 gives 1 +
    // floor(2.9) = 3. The Set drops repeated picks and the filter undefined ones, so callers must
    // expect fewer, or none.
    const picks = Array.from({ length: 1 + Math.floor(random() ** 3 * 4) }, () => pick(choices));
    return [...new Set(picks)].filter((choice) => choice !== undefined);
  };
  /** The trader acts on what the desk shows, however old that is. */
  const shown = (accountId: string) => judge.book().openSteamListings(accountId);
  const submit = (kind: Submit['kind'], members: NonNullable<Submit['members']>) => {
    // An empty choice uses up no command id and leaves recent as it was, so most callers need not
    // check first.
    if (members.length === 0) return;
    const id = commandId();
    recent.push(id);
    ask({ type: 'command.submit', commandId: id, kind, members, force: true });
  };
  const submitListed = (
    kind: Submit['kind'],
    accountId: string,
    terms: (localId: string) => object,
  ) =>
    submit(
      kind,
      some(shown(accountId)).flatMap(({ local_id: localId }) =>
        localId === null ? [] : [{ accountId, localId, ...terms(localId) }],
      ),
    );
  /** Who is used to cents asks for a price between two steps of the wallet. */
  const askFor = (accountId: string, wish: string) => {
    // The wallet is read on each call because moveCountry can change its currency, and with it the
    // step, in the middle of a run.
    const { stepCents } = priceStepsOf(market.account(accountId).wallet);
    return prices.ask(wish, undefined, random() < 0.3 ? 1 : stepCents);
  };
  const priced = (accountId: string) => (localId: string) => ({
    priceReceiveCents: askFor(accountId, localId),
  });
  // Either half of a split choice may be passed here, even an empty one, because submit ignores
  // it.
  const submitPriced = (kind: Submit['kind'], accountId: string, localIds: readonly string[]) =>
    submit(
      kind,
      localIds.map((localId) => ({ accountId, localId, ...priced(accountId)(localId) })),
    );
  /** He takes back what he has just asked for, or types the price anew. Often Steam has not answered yet. */
  const thinkAgain = (
    accountId: string,
    localIds: readonly string[],
    route: string,
    chance: number,
  ) => {
    // Has to run right after the submit it belongs to, as it takes the newest id. The id is fixed
    // before the wait, since other moves may add theirs to recent meanwhile.
    const commandId = recent.at(-1);
    if (commandId === undefined || random() >= chance) return;
    const isUnanswered = random() < 0.5;
    if (isUnanswered) web.arrange(route, pick(UNANSWERED) ?? 'silent');
    // Squaring makes short waits more likely: a draw of 0.5 waits a quarter of the span, which is
    // 2.5 minutes of SEEN_WITHIN_MS.
    const afterMs = random() ** 2 * (isUnanswered ? UNANSWERED_MS : SEEN_WITHIN_MS);
    void rig.clock.sleep(afterMs).then(() => {
      // One draw decides: below 0.2 the command is stopped, from there to 0.35 the listings are
      // removed, and in the remaining 65% the prices are typed anew.
      const mood = random();
      if (mood < 0.2) return ask({ type: 'command.stop', commandId });
      // The book is read again after the wait, because some of the chosen items may have been
      // listed, sold or taken off by then.
      const listed = shown(accountId).filter(({ local_id }) => localIds.includes(local_id ?? ''));
      if (mood < 0.35) {
        for (const { venue_order_id: listingId } of listed)
          if (listingId) ask({ type: 'listing.remove', accountId, listingId });
        return;
      }
      // What the desk shows as listed gets a new price, the rest is listed again. Of three chosen
      // items with two listed by now, REPRICE takes two and LIST one.
      const isListed = (localId: string) => listed.some(({ local_id }) => local_id === localId);
      submitPriced('REPRICE', accountId, localIds.filter(isListed));
      submitPriced(
        'LIST',
        accountId,
        localIds.filter((localId) => !isListed(localId)),
      );
    });
  };
  // Asks Steam's side and not the desk's book, as a buyer sees what is really on offer.
  const active = (accountId: string) =>
    market.listings(accountId).filter(({ state }) => state === 'active');
  const move = (weight: number, play: (accountId: string, account: SteamAccount) => void) => ({
    weight,
    play: (account: SteamAccount) => play(account.accountName, account),
  });

  return {
    moves: {
      list: move(10, (accountId) => {
        // Assets the desk has already committed are left out below, so that this move does not
        // offer an item twice.
        const listed = judge.book().committedAssets(accountId);
        const free = rig.database
          .items(accountId)
          .filter(({ location }) => location === 'MAIN' || location === 'CASKET')
          .filter(({ def_index, tradable_after }) => def_index !== STORAGE_UNIT && !tradable_after)
          .filter(({ asset_id }) => !listed.has(asset_id ?? ''));
        const chosen = some(free).map(({ local_id: localId }) => localId);
        // Set before the command goes out, so that these very listings run into the pause.
        if (random() < 0.3) market.account(accountId).asked.sales = SALES_BEFORE_PAUSE;
        submitPriced('LIST', accountId, chosen);
        if (chosen.length > 0) thinkAgain(accountId, chosen, 'market-sell', 0.5);
      }),
      reprice: move(8, (accountId) => {
        const chosen = some(shown(accountId)).flatMap(({ local_id: localId }) => localId ?? []);
        submitPriced('REPRICE', accountId, chosen);
        if (chosen.length > 0) thinkAgain(accountId, chosen, 'market-reprice', 0.6);
      }),
      relist: move(2, (accountId) => submitListed('RELIST', accountId, priced(accountId))),
      delistToStore: move(1, (accountId, { items }) => {
        // One unit is drawn for the whole command, so the chosen listings share their destination.
        // Without a unit nothing is sent.
        const unit = pick(items.filter(({ defIndex }) => defIndex === STORAGE_UNIT));
        if (unit)
          submitListed('DELIST_TO_STORE', accountId, () => ({ destinationCasketId: unit.id }));
      }),
      delist: move(3, (accountId) => {
        const listingId = pick(shown(accountId))?.venue_order_id;
        if (listingId) ask({ type: 'listing.remove', accountId, listingId });
      }),
      stopListing: move(2, () => {
        // Any of the last three commands may be hit, including one that has already ended or been
        // stopped.
        const id = pick(recent.slice(-3));
        if (id) ask({ type: 'command.stop', commandId: id });
      }),
      answerMarketPhone: move(8, (accountId) => {
        for (const { kind, id } of market.waiting(accountId)) {
          // Skipped confirmations stay for a later turn. For the others this comes to about 63%
          // confirmed (0.7 × 0.9), 7% declined and 30% left waiting.
          if (kind === 'BUY_ORDER' || random() < 0.3) continue;
          // The judge looks at the price while the change is still waiting, before the phone
          // answers it.
          if (kind === 'LISTING_PRICE_CHANGE') judge.pendingPrice(accountId, id).forEach(fault);
          if (random() < 0.9) market.confirm(accountId, id);
          else market.decline(accountId, id);
        }
      }),
      sale: move(6, (accountId) => {
        const listing = pick(active(accountId));
        if (!listing) return;
        market.buyerBuys(accountId, listing.id);
        // The account gets a new item for the one it sold, so a long run does not use up the
        // stock. The counter is shared by the accounts, so no two of these items get the same id.
        steam.give(accountId, rifle(String(++lastAssetId)));
      }),
      saleTakenBack: move(1, (accountId) => {
        const { history } = market.account(accountId);
        const sale = pick(history.filter(({ type, isTakenBack }) => type === 3 && !isTakenBack));
        if (sale) market.takeBackSale(accountId, sale.listingId);
      }),
      changeInBrowser: move(2, (accountId, { items }) => {
        const item = pick(items.filter((one) => one.defIndex === 7 && one.casketId === null));
        if (!item) return;
        // What happens next depends on Steam's own listings: an item without one is listed, and
        // one that has it is delisted half the time or else repriced, provided it is active.
        const listing = market.listings(accountId).find(({ assetId }) => assetId === item.id);
        if (!listing) {
          // Steam's own pages do not offer to sell what is locked.
          if (!isFreeItem(item, market.nowMs())) return;
          judge.madeElsewhere(
            market.list(accountId, { assetId: item.id, priceCents: askFor(accountId, 'browser') }),
          );
        } else if (random() < 0.5) market.delist(accountId, listing.id);
        else if (listing.state === 'active') {
          market.reprice(accountId, listing.id, askFor(accountId, 'browser'));
          // Without this the judge would hold the desk to a price that the desk did not set.
          judge.repricedElsewhere(listing);
          // Who then has a better idea on the desk meets Steam's pause.
          const localId = rig.localIdOf(item.id);
          if (localId) submit('REPRICE', [{ accountId, localId, ...priced(accountId)(localId) }]);
        }
      }),
      'Steam changes no prices for hours': move(1, (accountId) => {
        const account = market.account(accountId);
        account.pricesRefused = pick(PRICES_REFUSED_WITH);
        // The move does not wait for the end of the refusal, which comes after up to six hours, so
        // other moves meet it meanwhile.
        void rig.clock.sleep(random() * PRICES_REFUSED_MS).then(() => delete account.pricesRefused);
      }),
      moveCountry: move(1, (accountId) => {
        const { currency } = market.account(accountId).wallet;
        market.changeCurrency(accountId, currency === YEN ? DOLLAR : YEN);
      }),
      signedOutPage: move(2, (accountId) => {
        const account = market.account(accountId);
        // An account whose confirms.listings is false gets the odd history page in 30% of cases,
        // the odd listings page in 21% and a visitor spell of up to three hours in 49%. With
        // confirms.listings true the last two shares both go to the listings page.
        if (random() < 0.3) web.arrange('market-history', ODD_ANSWERS['signed-out-history']);
        else if (random() < 0.3 || account.confirms.listings)
          web.arrange('market-listings', ODD_ANSWERS['signed-out-listings']);
        // Nothing would tell an hour of it from a listing that was declined on the phone.
        else account.isVisitorUntilMs = market.nowMs() + random() * 3 * 3_600_000;
      }),
    },

    windDown() {
      for (const accountId of rig.accountIds) {
        // The refusal is lifted at once, without waiting for its timer. The timer's own delete
        // then finds nothing to remove, which does no harm.
        delete market.account(accountId).pricesRefused;
        for (const { kind, id } of market.waiting(accountId)) {
          // Unlike answerMarketPhone, this confirms each waiting sell listing without a draw.
          // Price changes and buy orders are left as they are.
          if (kind === 'SELL_LISTING') market.confirm(accountId, id);
        }
      }
    },

    judge: () => rig.accountIds.flatMap((accountId) => judge.faultsOf(accountId)),
  };
};
