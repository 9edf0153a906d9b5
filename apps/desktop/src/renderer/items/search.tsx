import { useState } from 'react';
import { engine } from '../lib/engine.ts';
import type { SearchChip } from '../search/chip.ts';
import { addChip } from '../search/edit.ts';
import { FilterBar } from '../search/filter-bar.tsx';
import { ITEM_BROWSE_CHIP_KINDS } from '../search/filters.ts';
import { browseRows } from '../search/suggestions.ts';
import { marketNameOf, useIsShown } from './market-name.ts';

type SearchOutcome =
  | { kind: 'browse'; chips: SearchChip[] }
  | { kind: 'open'; name: string }
  | { kind: 'refused'; reason: string };

const namesAnItem = ({ kind }: SearchChip) => kind === 'item' || kind === 'name';

/** What the bar's new chips lead to. Typed text stands for the first thing it would suggest. */
export async function searchOutcome(
  chips: readonly SearchChip[],
  accountIds: readonly string[],
): Promise<SearchOutcome> {
  const kept = chips.filter((chip) => !namesAnItem(chip));
  const picked = chips.find(namesAnItem);
  if (!picked) return { kind: 'browse', chips: kept };
  const { text } = picked;
  const meant = picked.kind === 'item' ? picked : await firstSuggestion(text, accountIds);
  if (meant === 'unread') {
    return { kind: 'refused', reason: `“${text}” could not be looked up. Try again.` };
  }
  if (!meant) return { kind: 'refused', reason: `No item called “${text}”.` };
  return meant.kind === 'item'
    ? { kind: 'open', name: await marketNameOf(meant.text, accountIds) }
    : { kind: 'browse', chips: addChip(kept, meant) };
}

async function firstSuggestion(text: string, accountIds: readonly string[]) {
  const answer = await engine.suggestBrowse(text, accountIds).catch(() => null);
  return answer ? browseRows(answer)[0]?.chip : 'unread';
}

interface ItemSearchProps {
  accountIds: readonly string[];
  chips: readonly SearchChip[];
  onChips: (chips: SearchChip[]) => void;
  onPick: (marketHashName: string) => void;
}

export function ItemSearch({ accountIds, chips, onChips, onPick }: ItemSearchProps) {
  const [refusal, setRefusal] = useState('');
  const isShown = useIsShown();

  async function follow(changed: SearchChip[]): Promise<void> {
    setRefusal('');
    const outcome = await searchOutcome(changed, accountIds);
    if (!isShown.current) return;
    if (outcome.kind === 'browse') onChips(outcome.chips);
    else if (outcome.kind === 'open') onPick(outcome.name);
    else setRefusal(outcome.reason);
  }

  return (
    <div className="item-search">
      <FilterBar
        chips={chips}
        onChange={follow}
        kinds={ITEM_BROWSE_CHIP_KINDS}
        holdingsOf={accountIds}
        browse
        label="Find an item"
        placeholder="Find an item, or browse: ak redline, awp, pistol, huntsman collection"
      />
      <div className="hint" role="status">
        {refusal}
      </div>
    </div>
  );
}
