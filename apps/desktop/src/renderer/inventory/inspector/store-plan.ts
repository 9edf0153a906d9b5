import type { StoreClaim, StorePrecheck } from '#shared/answers/commands.ts';
import { invoke } from '../../lib/engine.ts';
import { grouped } from '../../lib/grouped.ts';
import { formatRelative } from '../../lib/time/format.ts';
import { plural } from '../../lib/words/text.ts';
import type { FrozenSelection } from '../selection.ts';

const MOST_EXCLUDED_AT_ONCE = 1000;

/** The promises that storing would break, and the read that last told of each. */
const CLAIMS = [
  {
    claim: 'csfloat-listed',
    one: 'is listed on CSFloat',
    several: 'are listed on CSFloat',
    consequence:
      'If one sells while it is stored, the sale cannot be delivered until you retrieve it, and CSFloat may penalise the account. Delisting is yours to do on CSFloat.',
    surface: 'csfloat-stall',
  },
  {
    claim: 'csfloat-owed',
    one: 'is sold on CSFloat and owed to the buyer',
    several: 'are sold on CSFloat and owed to their buyers',
    consequence:
      "Storing it fails that sale's delivery: the buyer is not sent the item, and CSFloat may penalise the account.",
    surface: 'csfloat-trades',
  },
  {
    claim: 'trade-pledged',
    one: 'is in a pending trade offer',
    several: 'are in pending trade offers',
    consequence:
      'Storing it takes it out of the offer, which then cannot be accepted as it stands.',
    surface: 'steam-trade-offers',
  },
] as const;

export interface Member {
  accountId: string;
  localId: string;
}

export function memberKey({ accountId, localId }: Member): string {
  return `${accountId}:${localId}`;
}

function distinct(lines: readonly Member[]): Member[] {
  const members = lines.map(({ accountId, localId }) => ({ accountId, localId }));
  return [...new Map(members.map((member) => [memberKey(member), member])).values()];
}

/** One way to store a pick. */
export interface StoreWay {
  count: number;
  dropped: Member[];
  consent: StoreClaim[];
  roomProblems: string[];
}

/** `members` are those asked about; null stands for a frozen set, which only the engine knows. */
export function storeWay(
  answer: StorePrecheck,
  members: readonly Member[] | null,
  claimed: 'leave' | 'anyway',
): StoreWay {
  const { asked, leaveOut, decide } = answer;
  const dropped = distinct(claimed === 'leave' ? [...leaveOut, ...decide] : leaveOut);
  const droppedKeys = new Set(dropped.map(memberKey));
  const kept = members?.filter((member) => !droppedKeys.has(memberKey(member)));
  const count = kept?.length ?? asked - dropped.length;
  const roomProblems = answer.room.flatMap(({ accountId, casketId, label, room }) => {
    const wanted = kept?.filter((member) => member.accountId === accountId).length ?? count;
    if (wanted <= room) return [];
    return `${label || `Unit ${casketId}`} has room for ${plural(room, 'more item')}; ${plural(wanted, 'is', 'are')} selected.`;
  });
  const consent = claimed === 'anyway' ? [...new Set(decide.map(({ claim }) => claim))] : [];
  return { count, dropped, consent, roomProblems };
}

export function claimLines({ decide, asOf }: StorePrecheck): { text: string; title: string }[] {
  return CLAIMS.flatMap(({ claim, one, several, consequence, surface }) => {
    const { length } = distinct(decide.filter((line) => line.claim === claim));
    if (length === 0) return [];
    const times = asOf.flatMap((read) =>
      read.surface === surface && read.finishedAt ? formatRelative(read.finishedAt) : [],
    );
    const dated = times.length === 0 ? 'Never read.' : `As of ${times.join(', ')}.`;
    return { text: plural(length, one, several), title: `${consequence} ${dated}` };
  });
}

/** "Left out: 2 in storage, 1 trade-protected." */
export function leftOutTitle(reasons: readonly string[]): string {
  const counted = grouped(reasons, String).map(
    ([reason, all]) => `${all.length.toLocaleString()} ${reason}`,
  );
  return `Left out: ${counted.join(', ')}.`;
}

/** Takes members out of a frozen set for good. `onRevised` hears of every new state of the set. */
export async function excludeFrom(
  manifest: FrozenSelection,
  dropped: readonly Member[],
  onRevised: (manifest: FrozenSelection) => void,
): Promise<void> {
  let current = manifest;
  for (let start = 0; start < dropped.length; start += MOST_EXCLUDED_AT_ONCE) {
    const { token, revision } = current;
    const members = dropped.slice(start, start + MOST_EXCLUDED_AT_ONCE);
    const status = await invoke({ type: 'selection.exclude', token, revision, members });
    current = { ...current, ...status };
    onRevised(current);
  }
}
