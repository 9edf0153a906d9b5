import type { SteamCommandKind } from '#engine/db/work/stages.ts';
import type { EngineRig } from '#sandbox/engine-rig.ts';
import { SUPERSEDED_REASON } from '#shared/answers/work.ts';
import type { RuntimeCommand } from '#shared/commands/types.ts';

/** Where somebody wants an item: on another account, for sale, in a storage unit or out of it. */
type Place =
  | { kind: 'with'; accountId: string }
  | { kind: 'on Steam' | 'on CSFloat' }
  /** In the inventory, where no storage unit is named. */
  | { kind: 'in'; casketId: string | null };

interface Wish {
  commandId: string;
  accountId: string;
  localId: string;
  askedMs: number;
  place: Place;
}

/**
 * Why an item may end elsewhere: people have done otherwise or asked for a price that cannot be had, a
 * venue's answers were lost too often, or a buyer was quicker than the correction of a price.
 */
const EXCUSES =
  /was not confirmed|not sent since; ask again|is listed on the Steam market|turned down by|is owed to a CSFloat buyer|is promised to|is committed to CSFloat listing|after \d attempts|so nothing was listed|before you changed it|is not back in the inventory yet|has left the account or was changed|free to be sent again|asset changed|Connection changed|press again|[Tt]he wallet is now in|Steam rounds prices/;

/** CSFloat had it for sale already. What is in a hidden stall, the desk learns only as it is refused. */
const LISTED_BEFORE = /which is not the price asked for|this item is already listed/;

/**
 * How the desk says that a command ended for one item. What it refused at once, it never took on; a transfer
 * may also leave an item out later.
 */
const ENDED = `
  SELECT CASE
    WHEN command.state = 'REJECTED' THEN 'refused'
    WHEN command.kind <> 'ACCOUNT_TRANSFER' AND member.state = 'REJECTED'
      AND member.input_json ->> '$.refusal' <> '${SUPERSEDED_REASON}' THEN 'refused'
    WHEN command.state = 'STOPPED' OR member.state IN ('STOPPED', 'SOLD') THEN 'stopped'
    ELSE COALESCE(
      member.input_json ->> '$.refusal',
      (SELECT CASE
          WHEN hop.state = 'STOPPED' THEN 'stopped'
          WHEN hop.params_json ->> '$.isRefused' THEN 'refused'
          ELSE COALESCE(hop.reason, action.error, 'without a reason') END
        FROM work_step AS hop LEFT JOIN action ON action.id = hop.action_id
        WHERE hop.command_id = command.id AND hop.account_id = @accountId
          AND (hop.local_id = @localId OR command.kind = 'ACCOUNT_TRANSFER')
          AND hop.state IN ('FAILED', 'STOPPED')
        ORDER BY hop.ordinal LIMIT 1),
      'done')
    END
  FROM command LEFT JOIN command_member AS member
    ON member.command_id = command.id AND member.account_id = @accountId
      AND member.local_id = @localId
  WHERE command.id = @commandId`;

/** Work of other kinds that came later, such as the delivery of a sale. */
const LATER_WORK = `
  SELECT 1 FROM work_step WHERE account_id = @accountId AND local_id = @localId
    AND command_id <> @commandId AND created_at > @askedAt LIMIT 1`;

/** Another price was refused for the item since, and whoever corrects one no longer wants the old. */
const CORRECTED_IN_VAIN = `
  SELECT 1 FROM command_member AS asked
  JOIN command AS older ON older.id = asked.command_id
  JOIN command_member AS correction
    ON correction.account_id = asked.account_id AND correction.local_id = asked.local_id
  JOIN command AS newer ON newer.id = correction.command_id AND newer.rowid > older.rowid
  WHERE asked.command_id = @commandId AND asked.account_id = @accountId
    AND asked.local_id = @localId AND correction.state = 'REJECTED'
    AND correction.price_receive_cents <> asked.price_receive_cents LIMIT 1`;

function placeWanted(kind: SteamCommandKind, casketId: string): Place | undefined {
  switch (kind) {
    case 'STORE':
    case 'TRANSFER':
    case 'DELIST_TO_STORE':
      return { kind: 'in', casketId };
    case 'RETRIEVE':
      return { kind: 'in', casketId: null };
    case 'LIST':
    case 'RELIST':
      return { kind: 'on Steam' };
    case 'REPRICE':
      return undefined;
  }
}

/** Follows every item through its owner's and the venues' hands to where the trader wanted it last. */
export class Wishes {
  private readonly wishes = new Map<number, Wish[]>();
  private readonly moved = new Map<number, number>();
  /** By every asset id that the item ever had. */
  private readonly serials = new Map<string, number>();

  constructor(private readonly rig: EngineRig) {
    const send = rig.send.bind(rig);
    rig.send = (command) => {
      this.hear(command);
      return send(command);
    };
  }

  /** The owner has put the item elsewhere by hand, and whatever was asked before no longer holds. */
  movedByHand(assetId: string): void {
    this.number();
    this.moved.set(this.serials.get(assetId) ?? 0, this.nowMs());
  }

  /** The items that are elsewhere than the last command that the desk took on for them says. */
  unmet(): string[] {
    this.number();
    const { raw } = this.rig.database;
    const endOf = raw.prepare<[object], string>(ENDED).pluck();
    return [...this.wishes].flatMap(([serial, wishes]) => {
      const isTaken = (wish: Wish) => (endOf.get(wish) ?? 'refused') !== 'refused';
      const last = wishes.findLast(isTaken);
      if (!last || (this.moved.get(serial) ?? 0) >= last.askedMs) return [];
      const end = endOf.get(last) ?? '';
      const askedAt = this.rig.recorded(last.askedMs);
      if (end === 'stopped' || raw.prepare(LATER_WORK).get({ ...last, askedAt })) return [];
      if (end === SUPERSEDED_REASON) {
        // Nothing of what CSFloat's part refuses is on record.
        const isAskedAgain = last !== wishes.at(-1) && last.place.kind === 'on CSFloat';
        if (isAskedAgain || raw.prepare(CORRECTED_IN_VAIN).get(last)) return [];
      }
      const found = this.placeOtherThan(serial, last);
      if (found === undefined || EXCUSES.test(end)) return [];
      if (LISTED_BEFORE.test(end) && this.wasListedByHand(serial, last, wishes[0])) return [];
      const { owner, casketId } = found;
      // An earlier transfer had delivered it by then.
      if (owner !== last.accountId && end.endsWith('is no longer on the account')) return [];
      return [
        `${last.localId} is with ${owner} in ${casketId}, not ${Object.values(last.place).join(' ')} as ${last.commandId} asked: ${end}`,
      ];
    });
  }

  /** Whether the item was put on CSFloat before the desk was first asked for anything with it. */
  private wasListedByHand(serial: number, { accountId }: Wish, first: Wish | undefined): boolean {
    return this.rig.world.csfloat
      .account(accountId)
      .contracts.some(
        ({ item, created_at }) =>
          this.serials.get(item.asset_id) === serial &&
          Date.parse(created_at) < (first?.askedMs ?? 0),
      );
  }

  private hear(command: RuntimeCommand): void {
    switch (command.type) {
      case 'command.submit':
        for (const { accountId, localId, destinationCasketId = '' } of command.members ?? []) {
          const place = placeWanted(command.kind, destinationCasketId);
          if (place) this.wish(command.commandId, accountId, localId, place);
        }
        break;
      case 'csfloat.list':
        for (const { accountId, localId } of command.members ?? [])
          this.wish(command.commandId, accountId, localId, { kind: 'on CSFloat' });
        break;
      case 'transfer.submit':
        for (const { accountId, localId } of command.members ?? []) {
          const place = { kind: 'with', accountId: command.destinationAccountId } as const;
          this.wish(command.commandId, accountId, localId, place);
        }
        break;
    }
  }

  private wish(commandId: string, accountId: string, localId: string, place: Place): void {
    const { database } = this.rig;
    // Who presses again asks for nothing new. By now the row may stand for another item.
    if (database.command(commandId) !== undefined) return;
    this.number();
    const serial = this.serials.get(database.itemByLocalId(accountId, localId)?.asset_id ?? '');
    if (serial === undefined) return;
    const known = this.wishes.get(serial) ?? [];
    const wish = { commandId, accountId, localId, askedMs: this.nowMs(), place };
    this.wishes.set(serial, [...known, wish]);
  }

  /** Where the item is, if that is not where it was wanted. */
  private placeOtherThan(
    asked: number,
    wish: Wish,
  ): { owner: string | undefined; casketId: string | null } | undefined {
    // Of items that are all alike, the desk may take one that has arrived for one that came back.
    const row = this.rig.database.itemByLocalId(wish.accountId, wish.localId);
    const alike = row?.unit_kind === 'fungible' ? this.serials.get(row.asset_id ?? '') : undefined;
    const places = [asked, alike ?? asked].map((serial) => this.placeOf(serial, wish));
    return places.every((place) => place?.isWanted === false) ? places.at(-1) : undefined;
  }

  /** Where the item with that number is; nowhere when its owner has used it up or somebody has got it. */
  private placeOf(serial: number, { accountId, askedMs, place }: Wish) {
    const { csfloat, market, state } = this.rig.world;
    const [owner, item] =
      state.accounts
        .flatMap(({ accountName, items }) => items.map((one) => [accountName, one] as const))
        .find(([, one]) => one.serial === serial) ?? [];
    if (!item) return undefined;
    const isIt = (assetId: string) => this.serials.get(assetId) === serial;
    const isThere = () => {
      switch (place.kind) {
        case 'with':
          return owner === place.accountId;
        case 'in':
          return item.casketId === place.casketId;
        case 'on Steam':
          return market
            .account(accountId)
            .listings.some((one) => isIt(one.assetId) && one.createdMs >= askedMs);
        case 'on CSFloat':
          return csfloat
            .account(accountId)
            .contracts.some(
              (one) => isIt(one.item.asset_id) && Date.parse(one.created_at) >= askedMs,
            );
      }
    };
    return { owner, casketId: item.casketId, isWanted: isThere() };
  }

  /** Gives a number to every item that has none yet. Whatever becomes of the item, it keeps that. */
  private number(): void {
    const { market, state } = this.rig.world;
    // What comes back from the market and is listed anew at once has that id only there.
    const held = state.accounts.flatMap(({ accountName, items }) => [
      ...items,
      ...market.account(accountName).listings.flatMap(({ kept }) => kept ?? []),
    ]);
    for (const item of held) {
      item.serial ??= this.serials.size + 1;
      this.serials.set(item.id, item.serial);
    }
  }

  private nowMs(): number {
    return this.rig.clock.now().getTime();
  }
}
