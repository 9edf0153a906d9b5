import type { GlyphName } from '../../kit/icon.tsx';
import type { ActionVerdict } from '../actions.ts';
import { type ActionGroup, groupOf } from '../verdicts.ts';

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

/** What one of several items would allow if it were picked alone. */
export function onItsOwn({ allowed }: ActionVerdict): string {
  const labels = new Set(allowed.map((kind) => GROUP_META[groupOf(kind)].label));
  return labels.size === 0
    ? 'Nothing can be done to this item on its own.'
    : `On its own: ${[...labels].join(', ')}`;
}
