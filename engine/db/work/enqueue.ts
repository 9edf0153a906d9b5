import type { RecordConnection } from '#engine/db/connection.ts';
import { type ActionRow, inFlight, insertAction, isItem, type NewAction } from './actions.ts';
import { supersedeOlder, supersedeUnsent } from './newest-wish.ts';
import { step } from './steps.ts';
import { changeOut } from './unsent.ts';

/**
 * Adds an action. On an item it takes the place of what can still be taken back, and waits its turn
 * behind one that is out: an item never has two changes under way.
 */
export function enqueueAction(record: RecordConnection, input: NewAction): ActionRow {
  const { accountId, resourceKey, now } = input;
  return record.transaction(() => {
    if (isItem(resourceKey)) {
      if (changeOut(record, accountId, resourceKey)) {
        throw new Error(
          'Item has an unresolved in-flight action; wait for the walk that explains it',
        );
      }
      supersedeUnsent(record, accountId, resourceKey, now);
      const hop = 'stepId' in input ? step(record, input.stepId) : undefined;
      if (hop?.local_id) {
        supersedeOlder(record, hop.command_id, { accountId, localId: hop.local_id }, now);
      }
    } else if (inFlight(record, accountId, resourceKey)) {
      throw new Error(`Resource ${resourceKey} already has an in-flight action`);
    }
    return insertAction(record, input);
  });
}
