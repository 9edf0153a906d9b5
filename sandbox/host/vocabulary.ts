/*
 * Checks the commands sent to an engine host against lists of field names, and cuts answers down
 * to the fields on such lists. Both directions work alike: the type picks a line of words,
 * `fieldsOf` parses it into a tree of names, and a recursive walk compares the value with that
 * tree. `complaint` stops at the first mismatch and returns a sentence about it, while `known`
 * builds a reduced copy. Names, presence and a few sizes are checked, not the type of a value. No
 * state is kept between calls, as the tree is parsed anew each time.
 */
import { isObject } from '#shared/json.ts';

// What every engine host knows, whoever wrote it. These tables are no copy of the desk's own: a field
// that the desk and its engine learn must not come in here, or no test would see what a host makes of it.

const ITEM_FILTER = `
  matchKeys? minWear? maxWear? paintSeed?
  wearBands?{matchKeys minWear maxWear}
  applied?{slot? kits?{slot kitId highlight?}}`;

/** Names, chips and categories are gone from it by now: they are the shell's. */
const HOLDINGS = `filter?{${ITEM_FILTER}
  location? listed? casketId? tradableOnly? lock? excludeMatchKeys? excludeCannotTrade?}`;
/**
 * The shared filter words stand inside the braces here, so they become fields of `filter` beside
 * the listings' own. The line breaks they bring along do no harm, as the parser picks out words
 * and braces alone.
 */
const LISTINGS = `filter?{${ITEM_FILTER} venue? state? search? holdings?{accountId localId assetId?}}`;
/**
 * A page must name its accounts but may leave out the size and the cursor. A required word added
 * here would reach every command built on this piece, also through `RECORDS`, and callers that
 * leave it out would be told that it is missing.
 */
const PAGE = 'accountIds pageSize? cursor?';
const RECORDS = `${PAGE} filter?{search? state? eventType?}`;
const MOVE = 'accountId localIds casketId authority?';
/**
 * Planning and submitting share this list, so the fields that one accepts the other accepts too.
 * `members` as a whole may be left out, but each member that is given needs `accountId` and
 * `localId`.
 */
const TRANSFER = `commandId destinationAccountId manifestToken? manifestRevision?
  members?{accountId localId quantity? casketId?}`;
/**
 * Goes in front of changes that concern a single account. `csfloat.list` does without it, because
 * there the account stands in each member.
 */
const CSFLOAT_CHANGE = 'commandId accountId authority?';

/** The fields of each command. What may be left out has a question mark. */
const COMMANDS: Readonly<Record<string, string>> = {
  'inventory.sync': 'accountId',
  'inventory.read': 'accountId',
  'inventory.page': `${PAGE} sort? keyOrder? direction? ${HOLDINGS}`,
  'inventory.groups': `${PAGE} ${HOLDINGS}`,
  'inventory.positions': `accountIds ${HOLDINGS}`,
  'inventory.accessories': 'accountId localIds',
  'inventory.detail': 'accountId id',
  'storage.sync': 'accountId',
  'storage.read': 'accountId',
  'storage.page': PAGE,
  'storage.contentsPage': `${PAGE} casketId`,
  'storage.store': MOVE,
  'storage.retrieve': MOVE,
  'storage.rename': 'accountId casketId name',
  'store.precheck': 'members?{accountId localId} manifestToken? destinations{*}',
  'selection.capture': 'accountIds members{accountId localId location? casketId? quantity?}',
  'selection.matching': `accountIds ${HOLDINGS}`,
  'selection.read': 'token',
  'selection.exclude': 'token revision members{accountId localId}',
  'command.submit': `
    commandId kind manifestToken? manifestRevision? destinations?{*} priceReceiveCents?
    consent? force? authority?
    members?{
      accountId localId quantity? sourceCasketId? destinationCasketId? priceReceiveCents?
    }`,
  'command.read': 'commandId',
  'command.stop': 'commandId',
  'command.membersPage': `${PAGE} commandId`,
  'work.open': 'accountIds',
  'waiting.open': 'accountIds',
  'facts.since': 'accountId after{at id} limit?',
  'authority.read': 'accountId localIds',
  'authority.set': 'accountId localIds authority',
  'plan.read': 'accountId',
  'goals.preview': 'accountId',
  'conflicts.read': 'accountId',
  'conflicts.resolve': 'accountId desiredId resolution',

  'listing.create': 'accountId localId priceReceiveCents',
  'listing.remove': 'accountId listingId',
  'listings.page': `${PAGE} sort? direction? ${LISTINGS}`,
  'listings.summary': `accountIds ${LISTINGS}`,
  'market.sync': 'accountId',
  'market.read': 'accountId',
  'market.history': 'accountId',
  'wallet.sync': 'accountId',
  'steam.orderBook': 'accountId name',
  'portfolio.read': 'accountIds',
  'orders.read': 'accountId',
  'orders.page': RECORDS,
  'orders.detail': 'accountId id',
  'orders.close': 'accountId orderId as',
  'history.page': RECORDS,
  'history.detail': 'accountId id',
  'history.times': `${PAGE} filter?{since?}`,
  'history.coverage': 'accountId',
  'trades.page': RECORDS,
  'trades.detail': 'accountId id',
  'ledger.page': RECORDS,
  'ledger.detail': 'accountId id',
  'activity.page': PAGE,
  'activity.detail': 'accountId id',
  'buyOrder.create': `accountId marketHashName priceTotalCents quantity currency billingState
    commandId? authority?`,
  'buyOrder.cancel': 'accountId buyOrderId commandId? authority?',
  'buyOrder.continue': 'accountId actionId',
  'buyOrders.syncStatuses': 'accountId',
  'buyOrders.read': 'accountIds endedSince?',
  'buyOrders.refresh': 'accountIds venue',
  'store.sheet': 'accountId',
  'store.refresh': 'accountId',
  'store.purchases': 'accountId cursor?',
  'store.buy': 'commandId accountId lines{entryKey quantity unitPriceCents defIndex}',
  'store.cancel': 'accountId purchaseId',
  'store.continue': 'accountId purchaseId',

  'accounts.list': '',
  'accounts.add': 'accountId steamId64 accountName',
  'accounts.clearable': 'accountId',
  'session.status': 'accountIds',
  'refresh.now': 'accountIds',
  'refresh.status': 'accountIds',
  'trades.sync': 'accountId',
  'trades.list': `${PAGE} stage? origin? flow?`,
  'trades.summary': 'accountIds',
  'trades.entry': 'accountId entryKey',
  'trades.items': 'accountId entryKey side groupKey? pageSize? cursor?',
  'transfer.plan': TRANSFER,
  'transfer.submit': TRANSFER,
  'transfer.refresh': 'destinationAccountId accountIds',
  'transfer.cancel': 'commandId accountId',
  'transfers.page': PAGE,

  'marketplace.connect': 'accountId venue apiKey',
  'marketplace.disconnect': 'accountId venue mode',
  'marketplace.status': 'accountId venue',
  'marketplace.refresh': 'accountId venue',
  'marketplace.stall': 'accountId venue away? stallPublic?',
  'csfloat.page': 'accountId book cursor?',
  'csfloat.overview': 'accountId',
  'csfloat.refresh': 'accountId eligibility',
  'csfloat.eligibility': 'accountId localIds',
  'csfloat.list': 'commandId members{accountId localId priceCents} authority?',
  'csfloat.reprice': `${CSFLOAT_CHANGE} listingId priceCents force?`,
  'csfloat.cancel': `${CSFLOAT_CHANGE} listingId`,
  'csfloat.buyOrderCreate': `${CSFLOAT_CHANGE} marketHashName maxPriceCents quantity`,
  'csfloat.buyOrderEdit': `${CSFLOAT_CHANGE} orderId maxPriceCents quantity
    constraints?{
      minFloat maxFloat paintSeeds minKeychainPattern maxKeychainPattern
      appliedStickers{sId} appliedKeychains{sId}
    }`,
  'csfloat.buyOrderCancel': `${CSFLOAT_CHANGE} orderId`,
  'csfloat.deliver': 'commandId accountId tradeId',
  'csfloat.deliverMany': 'accountId deliveries{commandId tradeId}',
  'csfloat.deliveryRefresh': 'accountId operationId',
  'csfloat.cannotDeliver': 'accountId operationId',
};

/** The largest number and the longest list that a field may hold, wherever it stands. */
const MOST: Readonly<Record<string, number>> = {
  pageSize: 250,
  wearBands: 64,
  matchKeys: 20_000,
  excludeMatchKeys: 20_000,
  keyOrder: 25_000,
};

/**
 * The frame around a page, to which an answer appends its own `rows{...}`. The `rows` within
 * `total` lies one level deeper and does not clash with that one. The braces must be balanced
 * here, or what is appended would land inside `total`.
 */
const ROWS =
  'kind requestId revision nextCursor hasNext total{handles quantity groups rows} reason';
/**
 * Name and braces together, so an answer gets the whole record by inserting this one piece. `KIND`
 * and `LINE`, by contrast, are bare names that join whatever level they are inserted at.
 */
const COVERAGE = 'coverage{accountId venue surface observedAt complete error}';
const KIND =
  'accountId matchKey defIndex paintIndex quality quantity main storage listed minWear cannotTrade anyMarketable';
const GROUPS = `${ROWS} groups cap rows{${KIND} handles maxWear}`;
const ITEMS = `${ROWS} rows{
  accountId rowKey localId unitKind location casketId quantity defIndex quality paintIndex paintWear
  paintSeed tradableAfter tradeProtectedUntil matchKey assetId steamListed csfloatListed marketable
  cannotTrade}`;
const COMMAND = `id correlation_id kind state reject_reason created_at preparing manifest_token
  observed_completed revision filter_json authority`;
const SELECTION = 'token revision state counts{handles quantity}';
const OUTCOME = 'observationId complete pagesWalked totalExpected error';
const STORE_SHEET = `accountId version currency currencyLabel observedAt parseState observationComplete
  entries{entryKey categoryTags priceCents salePriceCents}`;
const PURCHASE = `id commandId accountId state currency requestedTotalCents sheetVersion txnId itemIds
  createdAt updatedAt error lines{entryKey defIndex quantity unitPriceCents observedQuantity}`;
/**
 * `filters{*}` is kept whole, both in the row and in `editPending`, whereas the other records here
 * keep only the names written out.
 */
const BOOK = `kind total money{venue currency orders openCents} ${COVERAGE}
  balances{accountId venue availableCents observedAt}
  rows{
    accountId venue buyOrderId hashName priceCents quantity purchased filled quantityRemaining openCents
    commandId state endedAt currency cancelSentAt cancelFailure constraints filters{*} editable
    editPending{sentAt priceCents quantity filters{*}} editFailure firstSeenAt observedAt
    observationComplete
  }`;
/**
 * `flags{*}` passes whatever the flags hold, while `stall` is cut to two names. The `standing`
 * inside `standing` is no repetition, as each level has a map of its own.
 */
const MARKETPLACE = `venue status remoteSteamId generation checkedAt reason availableCents pendingCents
  flags{*} observedAt restriction{kind until state} stall{away public}
  standing{standing penaltyProgress recentRestrictions{*} observedAt}`;
const OVERVIEW = `accountId policy{preventDuplicates version} conflicts{reason observedAt}
  observations{surface observedAt complete reason}`;
/**
 * Stands twice in `TRADE`, once for the entry itself and once within `second`. A name added here
 * therefore shows up in both, and in the rows of `trades.items` as well.
 */
const LINE = 'identitySource matchKey defIndex paintIndex quality paintWear hashName';
const TRADE = `
  accountId entryKey offerId tradeId direction offerStatus tradeStatus counterpartySteamId64
  peerAccountId phase stage originClass flow listed sortAt createdAt acceptedAt settlesAt
  reversesTradeId transferState giveQuantity receiveQuantity origin csfloatCheck csfloatTrades
  csfloatPriceCents transferCommandId ${LINE} second{side ${LINE}}`;
const LEDGER = `accountId sourceKey kind occurredAt quantity amountCents feeCents currency amountBasis
  orderId tradeId listingId correctsSourceKey`;
const HOP = 'id accountId state';

/** The fields of each answer. One that is not here is the record's own row, or no record at all. */
const ANSWERS: Readonly<Record<string, string>> = {
  'accounts.list': 'id accountName steamId64 hasSession avatarRef personaName',
  'session.status': `accountId phase steam{kind steamId64 accountName reason}
    gc{state generation detail observedAt} hasSavedCredential lastError observedAt`,
  'refresh.status': `accountId tier running heldUntil reason heldSurface
    scopes{ref{*} since needs state until reason}`,
  'market.sync': OUTCOME,
  'trades.sync': `offers{${OUTCOME}} history{${OUTCOME}}`,

  'inventory.page': ITEMS,
  'storage.contentsPage': ITEMS,
  'inventory.groups': GROUPS,
  'inventory.positions': `kind revision groups cap total{quantity positions groups}
    rows{${KIND} wearBand floats}`,
  'inventory.accessories':
    'localId accessories{kind slot kitId wear pattern highlight wrappedKitId}',
  'storage.page': `${ROWS}
    rows{accountId casketId localId label reportedCount knownQuantity complete}`,
  'storage.rename': 'actionId outcome state label',
  'store.precheck': `asked leaveOut{accountId localId reason} decide{accountId localId reason claim}
    asOf{accountId surface finishedAt} room{accountId casketId label room} gcDown`,
  'selection.capture': SELECTION,
  'selection.matching': SELECTION,
  'selection.read': SELECTION,
  'selection.exclude': SELECTION,
  'portfolio.read': `
    accountId accountName steamId64 currency walletMinimumCents
    wallet{balanceCents delayedBalanceCents observedAt}
    csfloatWallet{currency availableCents pendingCents observedAt}
    reservedCents externalCommitmentCents availableToCommitCents commitmentMultiple reserveCents
    commitmentCapCents commitmentHeadroomCents openOrderCount openOrderCap listedReceiveCents
    onHoldReceiveCents awaitingConfirmationReceiveCents buyOrderOpenCents
    counts{
      itemsMain itemsCrated itemsListed commodityMain commodityCrated commodityListed fungibleUnits
      listingsActive listingsOnHold listingsAwaitingConfirmation buyOrdersActive
      csfloatBuyOrdersActive storageUnits storedItems
    }
    inventory{observedAt settled} market{observedAt settled}`,

  'work.open': `rows{
    accountId commandId commandKind commandState authority submittedAt memberId memberState
    waitDeadline quantity localId stackKey defIndex quality paintIndex paintWear destinationCasketId
    priceReceiveCents actionKind actionState updatedAt reason matchKey hashName retryAt attempt
    attemptLimit readsPausedUntil retryCause}`,
  'waiting.open': `kind ${COVERAGE}
    rows{
      kind accountId id hashName localId matchKey defIndex paintIndex quality paintWear paintSeed
      buyerPriceCents receiveCents currency currentBuyerPriceCents currentReceiveCents confirmBy
      counterparty items distinctItems waitingSince expiresAt observedAt observationComplete commandId
      authority actionId confirmation{state presses lastPressedAt reason}
    }`,
  'facts.since': 'accountId rows{id kind at payload{*}} cursor{at id} more',
  'command.submit': COMMAND,
  'command.stop': COMMAND,
  'listing.create': COMMAND,
  'storage.store': COMMAND,
  'storage.retrieve': COMMAND,
  'transfer.submit': COMMAND,
  'command.read': 'commandId state observedCompleted members{accountId memberId state quantity}',
  'command.membersPage': `${ROWS} rows{accountId memberId state quantity actionId}`,
  'transfer.plan': `destinationAccountId groups{accountId quantity} quantity retrievals
    blocked{accountId memberId reason}`,

  'listings.page': `${ROWS} rows{
    accountId venue listingId hashName state buyerPriceCents receiveCents currency localId assetId
    matchKey defIndex paintIndex quality paintWear paintSeed holdUntil awaitingConfirmation createdAt
    firstSeenAt observedAt observationComplete lastPriceChangeAt nextPriceChangeAt repriceReadyAt
    authority pendingPriceChange{receiveCents buyerCents askedAt confirmBy}}`,
  'listings.summary': `accountIds states{venue state listings} ${COVERAGE}
    money{venue currency listings buyerPriceCents receiveCents}`,
  'buyOrders.read': BOOK,
  'buyOrders.syncStatuses': BOOK,
  'store.sheet': STORE_SHEET,
  'store.refresh': STORE_SHEET,
  'store.purchases': `accountId nextCursor stalePage rows{${PURCHASE}}`,
  'store.buy': PURCHASE,
  'store.cancel': PURCHASE,
  'store.continue': PURCHASE,

  'orders.page': `${ROWS} rows{accountId orderId venue state side openedAt priceCents currency}`,
  'history.page': `${ROWS} rows{
    accountId sourceKey listingId occurredAt eventType hashName amountCents currency}`,
  'trades.page': `${ROWS} rows{
    accountId kind rowId offerId counterparty status occurredAt settledAt lines}`,
  'ledger.page': `${ROWS} rows{${LEDGER}}`,
  'ledger.detail': LEDGER,
  'history.coverage': 'accountId surface observedAt complete error covered total remaining stopped',
  'trades.list': `${ROWS} rows{${TRADE}}`,
  'trades.summary': 'counts{phase stage origin flow count}',
  'trades.entry': `${TRADE}
    canonicalKey message rawOfferState confirmationMethod expiresAt escrowUntil offerUpdatedAt
    rawTradeStatus initiatedAt tradeUpdatedAt settledAt reversedByTradeId firstSeenAt lastSeenAt
    lineSource tradeProtectedUntil groupsTruncated ${COVERAGE} timeline{at source raw status}
    transfer{commandId sourceAccountId destinationAccountId state reason evidence}
    csfloat{
      tradeId listingId role state ending priceCents hashName floatValue paintSeed assetId evidence
    }
    groups{
      accountId side groupKey quantity lines minWear maxWear missing identitySource matchKey defIndex
      paintIndex quality hashName
    }`,
  'trades.items': `${ROWS} rows{
    ${LINE} accountId lineKey side assetId newAssetId classId instanceId quantity missing localId
    holderAccountId location casketId endReason tradeProtectedUntil tradableAfter paintSeed
    csfloatTradeId csfloatPriceCents groupKey}`,
  'transfers.page': `${ROWS} rows{
    accountId destinationAccountId commandId offerId state reason occurredAt quantity
    needsConfirmation complete}`,

  'marketplace.connect': 'kind remoteSteamId generation expectedSteamId reason',
  'marketplace.disconnect': MARKETPLACE,
  'marketplace.status': MARKETPLACE,
  'marketplace.refresh': MARKETPLACE,
  'marketplace.stall': MARKETPLACE,
  'csfloat.overview': OVERVIEW,
  'csfloat.refresh': OVERVIEW,
  'csfloat.eligibility': 'localId state reason',
  'csfloat.page': `accountId book stalePage nextCursor
    rows{id name localId state priceCents observedAt deadlineAt offerId tradable reason ending}`,
  'csfloat.list': HOP,
  'csfloat.reprice': HOP,
  'csfloat.cancel': HOP,
  'csfloat.buyOrderCreate': HOP,
  'csfloat.buyOrderEdit': HOP,
  'csfloat.buyOrderCancel': HOP,
};

/**
 * One node of the parsed tree. A name without braces gets an empty `inner`, which means that no
 * name is known below it: a record held there draws "is unknown" for its first field in a command,
 * and comes out as `{}` in an answer.
 */
interface Field {
  /**
   * Counts for commands only. `known` does not look at it, so the lists of answers need no
   * question marks.
   */
  isOptional: boolean;
  /** Those of the record, or of each record in the list, that the field holds. */
  inner: Fields;
}
/**
 * Insertion order matters: `fieldsOf` opens a brace for the field that was added last, and
 * `complaint` names the first missing field in the order of the list.
 */
type Fields = ReadonlyMap<string, Field>;

/** Reads "id price?{cents currency}". An asterisk stands for any name. */
function fieldsOf(words: string): Fields {
  // The levels still open, outermost first. For the example above, the root gets `id` and `price`,
  // the brace pushes the inner map of `price`, `cents` and `currency` go into that one, and the
  // closing brace pops it. The maps are filled in place, so the root holds the whole tree at the
  // end.
  const open: Map<string, Field>[] = [new Map()];
  for (const [word] of words.matchAll(/[\w*]+\??|[{}]/g)) {
    const fields = open.at(-1);
    // The brace belongs to the field set last, so it must directly follow its name. A name
    // repeated on one level breaks this, since a `Map` keeps a key at its first position: in "a b
    // a{c}" the `c` would go into `b`.
    if (word === '{') open.push([...(fields?.values() ?? [])].at(-1)?.inner as Map<string, Field>);
    else if (word === '}') open.pop();
    else fields?.set(word.replace('?', ''), { isOptional: word.endsWith('?'), inner: new Map() });
  }
  return open[0] ?? new Map();
}

/** What a host says of a command outside its vocabulary, and null of every other. */
export function complaintAbout(command: unknown): string | null {
  // What is not an object is treated as an empty one and ends as "undefined is no command". `type`
  // is taken out because no list has it, and it would otherwise be reported as unknown.
  const { type, ...given }: Record<string, unknown> = isObject(command) ? command : {};
  // `Object.hasOwn` keeps inherited names out: a type of "toString" would otherwise find a
  // function where a line of words is expected.
  const words = typeof type === 'string' && Object.hasOwn(COMMANDS, type) ? COMMANDS[type] : null;
  if (words == null) return `${type} is no command`;
  return complaint(given, fieldsOf(words), `${type}.`);
}

/**
 * Returns the first complaint it meets, going into each field before the next, or null. `path`
 * ends in a dot and grows by one name per level, as in `inventory.groups.filter.`, so that a
 * field's name can be put straight behind it.
 */
function complaint(value: unknown, fields: Fields, path: string): string | null {
  if (Array.isArray(value)) {
    // Every record in a list is held to the same fields as a single record would be, and the path
    // carries no index. Once something is found, `??` skips the rest. An empty list yields null,
    // even where its records would have required fields.
    return value.reduce((found, one) => found ?? complaint(one, fields, path), null);
  }
  // A plain value has no fields to compare, and below an asterisk neither names nor sizes are
  // looked at.
  if (!isObject(value) || fields.has('*')) return null;
  for (const [name, { isOptional }] of fields) {
    // Missing fields are looked for first, so a command that lacks one field and has an unknown
    // one is told of the lack. Only `undefined` counts as missing, while null counts as given.
    if (!isOptional && value[name] === undefined) return `${path}${name} is missing`;
  }
  for (const [name, held] of Object.entries(value)) {
    const field = fields.get(name);
    const most = MOST[name] ?? Number.POSITIVE_INFINITY;
    // A list is measured by its length and anything else as a number, so 65 wear bands are too
    // many and a `pageSize` of 250 still passes. What does not convert gives `NaN`, for which the
    // comparison is false, and a name without a limit is held against infinity. This comes before
    // the unknown name is reported, so an oversized field is called too large even where it does
    // not belong.
    if ((Array.isArray(held) ? held.length : Number(held)) > most) {
      return `${path}${name} is above ${most}`;
    }
    const found = field
      ? complaint(held, field.inner, `${path}${name}.`)
      : `${path}${name} is unknown`;
    if (found) return found;
  }
  return null;
}

/** The answer without all that only this desk's own engine tells. */
export function inVocabulary(type: string, answer: unknown): unknown {
  // A type without a list hands its answer on untouched, so a new kind of answer is not cut down
  // until it has a line in `ANSWERS`.
  const words = ANSWERS[type];
  return words === undefined ? answer : known(answer, fieldsOf(words));
}

/**
 * Walks like `complaint`, but drops what is unknown where that one reports it. A listed field that
 * the answer lacks is not added.
 */
function known(value: unknown, fields: Fields): unknown {
  if (Array.isArray(value)) return value.map((one) => known(one, fields));
  // Below an asterisk the very same object is returned, not a copy, so changing it in the result
  // changes the answer that came in.
  if (!isObject(value) || fields.has('*')) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, held]) => {
      const field = fields.get(name);
      // `flatMap` removes one level of nesting: the wrapped pair stays a pair, and the empty list
      // makes the field vanish. The name alone decides, so a listed field that holds null is kept.
      return field ? [[name, known(held, field.inner)]] : [];
    }),
  );
}
