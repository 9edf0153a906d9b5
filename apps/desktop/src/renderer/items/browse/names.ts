import type { CollectionTile } from '#shared/answers/catalogue.ts';
import { formatDay } from '../../lib/time/format.ts';
import { withoutWear } from '../../lib/words/items.ts';
import { plural } from '../../lib/words/text.ts';
import type { SearchChip } from '../../search/chip.ts';
import { addChip } from '../../search/edit.ts';

/** The weapon or type, where the name has one, and the rest of it. */
export function skinParts(name: string): { lead: string | null; title: string } {
  const [first = '', ...rest] = withoutWear(name).split(' | ');
  return rest.length > 0 ? { lead: first, title: rest.join(' | ') } : { lead: null, title: first };
}

export function collectionLabel(name: string): string {
  return name.replace(/^The | Collection$/g, '').trim() || name;
}

export function describeCollection({ name, skins, releaseDate }: CollectionTile): string {
  const isKnown = !Number.isNaN(Date.parse(releaseDate ?? ''));
  const released = releaseDate && isKnown ? [`released ${formatDay(releaseDate)}`] : [];
  return [name, plural(skins, 'item'), ...released].join(' · ');
}

export function chipOf({ name }: { name: string }): SearchChip[] {
  return addChip([], { kind: 'collection', text: name });
}

const COLLECTION_SECTIONS: readonly {
  id: string;
  title: string;
  kinds: CollectionTile['kind'][];
}[] = [
  { id: 'cases', title: 'Cases & terminals', kinds: ['case'] },
  { id: 'collections', title: 'Collections', kinds: ['collection'] },
  { id: 'accessories', title: 'Stickers & charms', kinds: ['sticker', 'charm'] },
  { id: 'agents', title: 'Agents', kinds: ['agent'] },
  { id: 'other', title: 'Other', kinds: ['other'] },
];

export function collectionSections(all: readonly CollectionTile[]) {
  return COLLECTION_SECTIONS.map(({ id, title, kinds }) => ({
    id,
    title,
    collections: all.filter(({ kind }) => kinds.includes(kind)),
  })).filter(({ collections }) => collections.length > 0);
}
