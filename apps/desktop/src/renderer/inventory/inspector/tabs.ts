import type { GlyphName } from '../../kit/icon.tsx';
import { plural } from '../../lib/words/text.ts';
import type { ActionVerdict } from '../actions.ts';
import { type ActionBlocker, type ActionGroup, groupOf } from '../verdicts.ts';

interface GroupMeta {
  label: string;
  icon: GlyphName;
  /** The words of the button that sends, for a phrase such as "3 items". */
  submit: (items: string) => string;
}

export const GROUP_META: Readonly<Record<ActionGroup, GroupMeta>> = {
  LIST: { label: 'Stage listing', icon: 'tag', submit: (items) => `List ${items}` },
  STORE: { label: 'Store', icon: 'archive', submit: (items) => `Store ${items}` },
  TRANSFER: { label: 'Transfer', icon: 'send', submit: (items) => `Transfer ${items}` },
  RETRIEVE: { label: 'Retrieve', icon: 'download', submit: (items) => `Retrieve ${items}` },
  REPRICE: { label: 'Reprice', icon: 'pencil', submit: (items) => `Reprice ${items}` },
  DELIST_TO_STORE: {
    label: 'Delist to storage',
    icon: 'undo',
    submit: (items) => `Delist ${items} to storage`,
  },
};

export function tabHeading(tab: ActionGroup, count: number): string {
  return tab === 'LIST' && count !== 1 ? 'Stage listings' : GROUP_META[tab].label;
}

/** The reason is that of the first item alone; the others may have theirs. */
export function blockerLine(tab: ActionGroup, { count, first, reason }: ActionBlocker): string {
  const who = count === 1 ? `: ${first}` : ` for ${plural(count, 'item')}: the first, ${first},`;
  return `${GROUP_META[tab].label} unavailable${who} is ${reason}`;
}

/** What one of several items would allow if it were picked alone. */
export function onItsOwn({ allowed }: ActionVerdict): string {
  const labels = new Set(allowed.map((kind) => GROUP_META[groupOf(kind)].label));
  return labels.size === 0
    ? 'Nothing can be done to this item on its own.'
    : `On its own: ${[...labels].join(', ')}`;
}
