import { useEffect, useMemo, useState } from 'react';
import type { Suggestions } from '#shared/answers/catalogue.ts';
import { invoke } from '../lib/engine.ts';
import { useStableList } from '../lib/stable-list.ts';
import type { ChipKind } from './chip.ts';
import { distinctSuggestions, type OwnedScope } from './suggest.ts';
import {
  browseRows,
  catalogueRows,
  grouped,
  ownedRows,
  type SuggestionGroup,
  typedRows,
} from './suggestions.ts';

const DEBOUNCE_MS = 60;
/** Most questions for one text while the catalogue still counts what the accounts hold. */
const PENDING_ASKS = 20;
const ITEMS_ASKED = 8;

interface SuggestionSources extends OwnedScope {
  /** Accounts whose holdings come first among the items. */
  holdingsOf: readonly string[];
  browse: boolean;
  kinds?: readonly ChipKind[];
}

/** Everything the typed text may mean, in groups. */
export function useSuggestions(
  text: string,
  { accounts, units, holdingsOf, browse, kinds }: SuggestionSources,
): SuggestionGroup[] {
  const answer = useCatalogue(text, holdingsOf, browse);
  const typed = useMemo(() => typedRows(text, kinds), [text, kinds]);
  const owned = useMemo(() => ownedRows(text, { accounts, units }), [text, accounts, units]);
  return useMemo(() => {
    if (text.trim() === '') return [];
    const known = answer === null ? [] : browse ? browseRows(answer) : catalogueRows(answer);
    const rows = distinctSuggestions([...typed, ...owned, ...known]);
    return grouped(rows.filter(({ kind }) => kinds?.includes(kind) ?? true));
  }, [text, typed, owned, answer, browse, kinds]);
}

/** The catalogue's answer for the text, until the answer for the next one has come. */
function useCatalogue(text: string, accountIds: readonly string[], browse: boolean) {
  const holdingsOf = useStableList(accountIds);
  const [answer, setAnswer] = useState<Suggestions | null>(null);
  useEffect(() => {
    const asked = text.trim();
    if (asked === '') {
      setAnswer(null);
      return;
    }
    let timer: ReturnType<typeof setTimeout>;
    let wanted = true;
    let asks = 0;
    const ask = async () => {
      asks += 1;
      const suggestions = await invoke({
        type: 'catalogue.suggest',
        text: asked,
        limit: ITEMS_ASKED,
        ...(holdingsOf.length > 0 && { accountIds: [...holdingsOf] }),
        ...(browse && { browse }),
      }).catch(() => null);
      if (!wanted) return;
      setAnswer(suggestions);
      if (suggestions?.pending && asks < PENDING_ASKS) timer = setTimeout(ask, DEBOUNCE_MS);
    };
    timer = setTimeout(ask, DEBOUNCE_MS);
    return () => {
      wanted = false;
      clearTimeout(timer);
    };
  }, [text, holdingsOf, browse]);
  return answer;
}
