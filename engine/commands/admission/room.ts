import type { StorageUnitRow } from '#engine/db/holdings/storage-units.ts';
import { mainInventoryCapacity, storageUnitCapacity } from '#engine/db/work/preconditions.ts';
import type { CommandContext } from '../context.ts';
import { type MemberInput, quantitiesBy } from './members.ts';

/** What a storage unit still takes beside what is on its way into it. */
export function roomIn({ work }: CommandContext, unit: StorageUnitRow): number {
  const coming = work.storesOnTheirWay(unit.account_id, unit.casket_id);
  return Math.max(0, storageUnitCapacity - unit.contains_count - coming);
}

const moreItems = (room: number) => `${room} more ${room === 1 ? 'item' : 'items'}`;

/** Says which storage unit is too small for what is to be stored in it. */
export function storeRoomProblem(
  context: CommandContext,
  members: readonly MemberInput[],
): string | null {
  for (const accountId of new Set(members.map((member) => member.accountId))) {
    const perUnit = quantitiesBy(members, (member) =>
      member.accountId === accountId ? member.destinationCasketId : undefined,
    );
    for (const [casketId, asked] of perUnit) {
      const unit = context.database.storageUnit(accountId, casketId);
      if (unit === undefined) continue;
      const room = roomIn(context, unit);
      if (asked <= room) continue;
      const label = unit.label || `Storage unit ${casketId}`;
      const verb = asked === 1 ? 'was' : 'were';
      return `${label} has room for ${moreItems(room)}, and ${asked} ${verb} selected`;
    }
  }
  return null;
}

/** Says which inventory could not take what is to come out of storage units. */
export function inventoryRoomProblem(
  { database }: CommandContext,
  members: readonly MemberInput[],
): string | null {
  for (const [accountId, asked] of quantitiesBy(members, (member) => member.accountId)) {
    const taken = database.countMainItems(accountId) + database.reservedMainSlots(accountId);
    const room = mainInventoryCapacity - taken;
    if (asked <= room) continue;
    const left = room > 0 ? `room for only ${moreItems(room)}` : 'no room left';
    return `The inventory of ${accountId} has ${left}`;
  }
  return null;
}
