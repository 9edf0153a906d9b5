import type { EventEmitter } from 'node:events';
import { CS2 } from '#shared/venues/steam-web.ts';
import { loadLibrary } from './load-library.ts';
import type { SteamClient } from './steam-client.ts';

/** An item as the game coordinator client keeps it. A field at its default value is null. */
export interface CoordinatorItem {
  id: string;
  def_index: number | null;
  quality: number | null;
  quantity: number | null;
  rarity: number | null;
  flags: number | null;
  origin: number | null;
  inventory: number | null;
  custom_name: string | null;
  attribute: { def_index: number | null; value: number | null; value_bytes: Buffer | null }[];
  position?: number;
  /** The storage unit that holds the item. */
  casket_id?: string;
  /** Only a storage unit has it. */
  casket_contained_item_count?: number;
  paint_index?: number;
  paint_seed?: number;
  paint_wear?: number;
  tradable_after?: Date;
}

export interface CoordinatorClientEvents {
  connectedToGC: [];
  /** The reason is one of the game coordinator's connection states. */
  disconnectedFromGC: [reason: number];
  /** Also for each item of a storage unit whose contents are being loaded. */
  itemAcquired: [item: CoordinatorItem];
  itemChanged: [oldItem: CoordinatorItem, item: CoordinatorItem];
  /** Null for an item the client did not know. */
  itemRemoved: [item: CoordinatorItem | null];
  itemCustomizationNotification: [itemIds: string[], notificationType: number];
  /** The game refused the session for good: this client never greets it again. */
  error: [error: Error & { code?: number }];
}

/** A session with the CS2 game coordinator, riding on an account's Steam client. */
export interface CoordinatorClient extends EventEmitter<CoordinatorClientEvents> {
  readonly haveGCSession: boolean;
  /** Absent until the game coordinator sent it. */
  inventory?: CoordinatorItem[];
  addToCasket(casketId: string, itemId: string): void;
  removeFromCasket(casketId: string, itemId: string): void;
  /** May answer twice: with a time-out, and again when the contents arrive after all. */
  getCasketContents(
    casketId: string,
    answer: (error: Error | null, items?: CoordinatorItem[]) => void,
  ): void;
}

export type OpenCoordinatorClient = typeof openCoordinatorClient;

const WELCOME = 4004;
/** The field of the welcome that brings what the account owns. */
const OWNED = 3;

export function openCoordinatorClient(
  steam: SteamClient,
  /** Whether the account has items by all that is known. One that has none may be sent no list of them. */
  hasItems = () => false,
): CoordinatorClient {
  const GlobalOffensive = loadLibrary('globaloffensive');
  let bringsItems = false;
  // Stays the inventory where the library finds no list of items in the welcome.
  let unlisted: CoordinatorItem[] = [];
  // Heard before the library hears it. That one takes a welcome without items for an empty
  // inventory, or for the one that an earlier welcome brought.
  steam.on('receivedFromGC', (appId, messageType, payload) => {
    if (appId !== CS2 || messageType !== WELCOME) return;
    bringsItems = hasField(payload, OWNED);
    unlisted = [];
    client.inventory = unlisted;
  });
  const client = new GlobalOffensive(steam);
  client.on('connectedToGC', () => {
    const isMissing = !bringsItems || (client.inventory === unlisted && hasItems());
    if (isMissing) client.inventory = undefined;
  });
  client.on('error', () => {});
  // Contents that never arrived leave a listener behind.
  client.setMaxListeners(0);
  return client;
}

function hasField(message: Buffer, wanted: number): boolean {
  const { Reader } = loadLibrary('protobufjs/minimal');
  const reader = Reader.create(message);
  while (reader.pos < reader.len) {
    const tag = reader.uint32();
    if (tag >>> 3 === wanted) return true;
    reader.skipType(tag & 7);
  }
  return false;
}
