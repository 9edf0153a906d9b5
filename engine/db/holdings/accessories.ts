import type { GcItem } from '#shared/venues/gc-items.ts';
import type { RecordConnection } from '../connection.ts';
import { sql } from '../sql.ts';
import type { ItemRow } from './items.ts';
import {
  CHARM_KIT,
  CHARM_PATTERN,
  isCarrier,
  readAttribute,
  stickerSlotAttributes,
} from './keys.ts';

const CHARM_HIGHLIGHT = 314;

interface Accessory {
  kind: 'sticker-slot' | 'charm-slot';
  slot: number;
  kitId: number;
  wear: number | null;
  scale: number | null;
  rotation: number | null;
  pattern: number | null;
  highlight: number | null;
}

/** What is applied to the unit, slot by slot. A patch on an agent counts as a sticker. */
export function accessoriesOf(item: GcItem): Accessory[] {
  if (!isCarrier(item)) return [];
  const numberOf = (defIndex: number) => {
    const value = readAttribute(item, defIndex);
    return typeof value === 'number' ? value : null;
  };
  const accessories: Accessory[] = [];
  for (const [slot, first] of stickerSlotAttributes.entries()) {
    const kitId = numberOf(first);
    if (kitId === null) continue;
    accessories.push({
      kind: 'sticker-slot',
      slot,
      kitId,
      wear: numberOf(first + 1),
      scale: numberOf(first + 2),
      rotation: numberOf(first + 3),
      pattern: null,
      highlight: null,
    });
  }
  const charm = numberOf(CHARM_KIT);
  if (charm !== null) {
    accessories.push({
      kind: 'charm-slot',
      slot: 0,
      kitId: charm,
      wear: null,
      scale: null,
      rotation: null,
      pattern: numberOf(CHARM_PATTERN),
      highlight: numberOf(CHARM_HIGHLIGHT),
    });
  }
  return accessories;
}

const FORGET_ACCESSORIES = sql`DELETE FROM item_accessory WHERE account_id = ? AND local_id = ?`;

const CONFIRM_ACCESSORIES = sql`
  UPDATE item_accessory SET observation_id = ? WHERE account_id = ? AND local_id = ?
`;

const INSERT_ACCESSORY = sql`
  INSERT INTO item_accessory (
    account_id, local_id, kind, slot, kit_id, wear, scale, rotation, pattern, highlight,
    observation_id
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
`;

/** Notes that a read showed the same accessories again. */
export function confirmAccessories(
  record: RecordConnection,
  unit: ItemRow,
  observationId: number,
): void {
  record.statement(CONFIRM_ACCESSORIES).run(observationId, unit.account_id, unit.local_id);
}

export function replaceAccessories(
  record: RecordConnection,
  accountId: string,
  localId: string,
  item: GcItem,
  observationId: number,
): void {
  record.statement(FORGET_ACCESSORIES).run(accountId, localId);
  insertAccessories(record, accountId, localId, item, observationId);
}

const HAND_OVER = sql`UPDATE item_accessory SET local_id = ? WHERE account_id = ? AND local_id = ?`;

export function exchangeAccessories(
  record: RecordConnection,
  accountId: string,
  first: string,
  second: string,
): void {
  const handOver = record.statement(HAND_OVER);
  const aside = `${first} ${second}`;
  handOver.run(aside, accountId, first);
  handOver.run(first, accountId, second);
  handOver.run(second, accountId, aside);
}

export function insertAccessories(
  record: RecordConnection,
  accountId: string,
  localId: string,
  item: GcItem,
  observationId: number,
): void {
  for (const accessory of accessoriesOf(item)) {
    record
      .statement(INSERT_ACCESSORY)
      .run(
        accountId,
        localId,
        accessory.kind,
        accessory.slot,
        accessory.kitId,
        accessory.wear,
        accessory.scale,
        accessory.rotation,
        accessory.pattern,
        accessory.highlight,
        observationId,
      );
  }
}
