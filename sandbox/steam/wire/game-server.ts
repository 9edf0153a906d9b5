import type { SteamAccount } from '../accounts.ts';
import { copyForCommunity } from '../community.ts';
import { retrieveItem, showContents, storeItem, takeName } from '../game.ts';
import { type SteamItem, sentItem } from '../items.ts';
import type { Coordinator } from '../lines.ts';
import { listedBesideOwned } from '../rewards.ts';
import type { SteamWorld } from '../world.ts';
import { type Header, pack, read, unpack, write } from './messages.ts';

const CS2 = 730;
const PROTOBUF = 0x80000000;
const NO_SESSION = 2;
const NOTICES_AFTER_MS = 3000;

const MESSAGE = {
  created: 21,
  updated: 22,
  destroyed: 23,
  name: 1006,
  notice: 1090,
  store: 1092,
  retrieve: 1093,
  showContents: 1094,
  welcome: 4004,
  hello: 4006,
  status: 4009,
  refusal: 9187,
};

export class GameServer implements Coordinator {
  isPlayed = false;
  showsNoContents = false;
  private isWelcome = false;
  private leftAtMs = Number.NEGATIVE_INFINITY;
  /** It has not noticed that the client was gone, and waits for nobody's greeting. */
  private isDeaf = false;

  constructor(
    private readonly world: SteamWorld,
    private readonly accountOfLine: () => SteamAccount | undefined,
    private readonly send: (message: object) => void,
  ) {}

  async hear(message: Buffer): Promise<void> {
    const { world } = this;
    const account = this.accountOfLine();
    const { type, header, body } = unpack(message);
    if (!account || !this.isPlayed) return;
    if (type === MESSAGE.hello) {
      const isHeard = await world.behaviour.perform('coordinator-greeting');
      const { version = 0 } = read<{ version?: number }>('CMsgClientHello', body);
      if (version < world.behaviour.oldestGameClient) this.refuse('Version mismatch', 1);
      else if (isHeard && !this.isDeaf && !account.lacksGame) this.welcome();
      return;
    }
    if (!this.isWelcome) return;
    const serve = world.gameRequests.get(type);
    if (serve) {
      const answer = await serve(account, body);
      // An answer has the type after its request's.
      if (answer) this.tell(type + 1, answer, { jobid_target: header.jobid_source });
      return;
    }
    if (type === MESSAGE.name) return takeName(world, account, body);
    const { casket_item_id: casketId, item_item_id: itemId } = read<{
      casket_item_id: string;
      item_item_id: string;
    }>('CMsgCasketItem', body);
    switch (type) {
      case MESSAGE.store:
        return storeItem(world, account, casketId, itemId);
      case MESSAGE.retrieve:
        return retrieveItem(world, account, casketId, itemId);
      case MESSAGE.showContents:
        return showContents(world, account, this, casketId);
    }
  }

  /** The client starts the game or stops it. */
  play(isPlayed: boolean): void {
    const account = this.accountOfLine();
    if (isPlayed === this.isPlayed) return;
    if (account) copyForCommunity(account);
    const nowMs = this.world.clock.now().getTime();
    this.showsNoContents = false;
    if (isPlayed) this.isDeaf = nowMs - this.leftAtMs < NOTICES_AFTER_MS;
    else this.leftAtMs = nowMs;
    this.isPlayed = isPlayed;
    if (!isPlayed) this.isWelcome = false;
  }

  drop(): void {
    this.tell(MESSAGE.status, write('CMsgConnectionStatus', { status: NO_SESSION }));
    this.isWelcome = false;
  }

  restart(): void {
    this.welcome();
  }

  refuse(message: string, code: number): void {
    const fields = { message, errorcode: code };
    this.isWelcome = true;
    this.tell(MESSAGE.refusal, write('CMsgGCCStrike15_v2_ClientLogonFatalError', fields));
    this.isWelcome = false;
  }

  tellGain(item: SteamItem): void {
    this.tellOf(MESSAGE.created, this.show(item));
  }

  tellLoss(id: string): void {
    this.tellOf(MESSAGE.destroyed, write('CSOEconItem', { id }));
  }

  tellChange(itemId: string): void {
    const item = this.accountOfLine()?.items.find(({ id }) => id === itemId);
    if (item) this.tellOf(MESSAGE.updated, this.show(item));
  }

  notify(itemId: string, notice: number): void {
    const fields = { item_id: [itemId], request: notice };
    this.tell(MESSAGE.notice, write('CMsgGCItemCustomizationNotification', fields));
  }

  private welcome(): void {
    const account = this.accountOfLine();
    // Who plays elsewhere holds the account's only session.
    if (!account || !this.isPlayed || account.playingElsewhere !== null) return;
    const held = account.items.filter(({ casketId }) => casketId === null);
    const inventory = [...held, ...listedBesideOwned(account)];
    const { sendsInventory, itemType } = this.world.behaviour;
    this.isWelcome = true;
    this.tell(MESSAGE.welcome, welcome(sendsInventory ? inventory : null, account.items, itemType));
  }

  private show(item: SteamItem): Buffer {
    return write('CSOEconItem', sentItem(item, this.accountOfLine()?.items ?? []));
  }

  private tellOf(type: number, object: Buffer): void {
    this.tell(
      type,
      write('CMsgSOSingleObject', { type_id: this.world.behaviour.itemType, object_data: object }),
    );
  }

  private tell(type: number, body: Buffer, header: Header = {}): void {
    if (!this.isWelcome) return;
    const payload = pack(type, header, body);
    this.send({ appid: CS2, msgtype: (type | PROTOBUF) >>> 0, payload });
  }
}

/** What the game coordinator says first. Without items the account's inventory is not known. */
export function welcome(
  inventory: readonly SteamItem[] | null,
  owned: readonly SteamItem[] = [],
  itemType = 1,
): Buffer {
  const object_data = inventory?.map((item) => write('CSOEconItem', sentItem(item, owned)));
  const objects = [{ type_id: itemType, object_data }];
  const caches = inventory && { outofdate_subscribed_caches: [{ objects }] };
  return write('CMsgClientWelcome', { version: 1, ...caches });
}
