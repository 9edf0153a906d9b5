/*
 * Draws the filter inputs for one order and searches the catalogue for stickers, patches and
 * charms to add. The draft is owned by the caller: each input passes up a new draft with one entry
 * replaced, and shows the change once that draft comes back down. Only search text and search
 * results are kept here. Key presses in the search box are handled before the surrounding form
 * sees them, which lets Enter and Escape act on the search first.
 */
import { type KeyboardEvent, useRef, useState } from 'react';
import type { AccessoryChoice, CsfloatItemClass } from '#shared/answers/catalogue.ts';
import type { NamedConstraint } from '#shared/answers/named.ts';
import { IconButton } from '../../kit/button.tsx';
import { Field } from '../../kit/fields.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Thumbnail } from '../../kit/thumbnail.tsx';
import { invoke } from '../../lib/engine.ts';
import { useNewest } from '../../lib/use-newest.ts';
import { capitalise } from '../../lib/words/text.ts';
import type { BuyOrderDraft } from './draft.ts';
import { type FilterField, filterFieldsFor, withoutPrefix } from './filter-words.ts';

/**
 * Each change of the text restarts this wait, so quick typing leads to one search instead of one
 * per letter.
 */
const SEARCH_AFTER_MS = 150;
const MOST_SUGGESTED = 6;

/**
 * Leaves out the two lists, so that every remaining entry is text and can be the value of an
 * input.
 */
type TextEntry = Exclude<keyof BuyOrderDraft, 'stickers' | 'charms'>;

interface BuyOrderFilterFieldsProps {
  item: CsfloatItemClass | null;
  /** The kinds of filter that the order carries. */
  held: ReadonlySet<NamedConstraint['kind']>;
  draft: BuyOrderDraft;
  onChange: (draft: BuyOrderDraft) => void;
  disabled: boolean;
}

/** The filters of a CSFloat order, as far as its kind of item takes them. */
export function BuyOrderFilterFields(props: BuyOrderFilterFieldsProps) {
  const { item, held, draft, onChange, disabled } = props;
  // Depends on the kinds held as well as on the item, so the caller should pass the kinds from
  // when editing began. Otherwise a field could vanish while its filter is being cleared.
  const kinds = filterFieldsFor(item, held);
  if (kinds.length === 0) {
    return <div className="hint">CSFloat offers no filters on this kind of item.</div>;
  }

  // The name of the entry picks the on-screen keyboard: minFloat and maxFloat get one with a
  // decimal point, the others digits only. The text is passed on unparsed, so half-typed input
  // such as "0." stays as it is.
  const box = (entry: TextEntry, placeholder: string, label?: string) => (
    <input
      className="input"
      inputMode={entry.endsWith('Float') ? 'decimal' : 'numeric'}
      aria-label={label}
      placeholder={placeholder}
      value={draft[entry]}
      onChange={(event) => onChange({ ...draft, [entry]: event.target.value })}
    />
  );

  // One visible label covers two inputs, so each gets a spoken name of its own, such as "Lowest
  // charm pattern".
  const range = (label: string, low: TextEntry, high: TextEntry, ends: [string, string]) => (
    <div key={label} className="field">
      <span>{label}</span>
      <span className="range">
        {box(low, ends[0], `Lowest ${label.toLowerCase()}`)}
        to
        {box(high, ends[1], `Highest ${label.toLowerCase()}`)}
      </span>
    </div>
  );

  const accessories = (entry: 'stickers' | 'charms', label: string, family: Family) => (
    <AccessoryField
      key={entry}
      label={label}
      family={family}
      picks={draft[entry]}
      onChange={(picks) => onChange({ ...draft, [entry]: picks })}
    />
  );

  function fieldOf(kind: FilterField) {
    switch (kind) {
      case 'float':
        return range('Float', 'minFloat', 'maxFloat', ['0', '1']);
      case 'pattern':
        return (
          <Field key={kind} label="Patterns">
            {box('seeds', 'Any, or e.g. 661, 670')}
          </Field>
        );
      case 'stickers':
        // Patches on an agent are kept in the same `stickers` entry. Only the label and the family
        // that is searched differ.
        return item === 'agent'
          ? accessories(kind, 'Patches', 'patch')
          : accessories(kind, 'Stickers', 'sticker');
      case 'charms':
        return accessories(kind, 'Charms', 'charm');
      case 'charm-pattern':
        return range('Charm pattern', 'minCharmPattern', 'maxCharmPattern', ['Any', 'Any']);
    }
  }

  return (
    <fieldset className="order-fields" disabled={disabled}>
      <legend>Filters</legend>
      {kinds.map(fieldOf)}
    </fieldset>
  );
}

type Family = 'sticker' | 'patch' | 'charm';

/** Only what was found for this very text, so that Enter never takes a match of an earlier one. */
function useAccessorySearch(family: Family, text: string): readonly AccessoryChoice[] {
  // The results are stored together with the text they answer, which is what the check at the end
  // compares.
  const [known, setKnown] = useState({ text: '', found: [] as AccessoryChoice[] });
  useNewest([family, text], (whileNewest) => {
    // An empty box starts no search, and none is needed: the stored text no longer matches, so the
    // list is empty.
    if (text === '') return;
    const timer = setTimeout(() => {
      const search = { family, text, limit: MOST_SUGGESTED };
      // A failed search is stored as an empty result, so it looks the same as no match.
      invoke({ type: 'catalogue.accessories', ...search }).then(
        whileNewest((found) => setKnown({ text, found })),
        whileNewest(() => setKnown({ text, found: [] })),
      );
    }, SEARCH_AFTER_MS);
    // Drops a search that has not started yet when the text changes or the field goes away.
    return () => clearTimeout(timer);
  });
  // After results for "cro", typing "crow" shows nothing until its own answer arrives.
  return known.text === text ? known.found : [];
}

interface AccessoryFieldProps {
  label: string;
  family: Family;
  picks: readonly AccessoryChoice[];
  onChange: (picks: readonly AccessoryChoice[]) => void;
}

function AccessoryField({ label, family, picks, onChange }: AccessoryFieldProps) {
  const [text, setText] = useState('');
  const searchBox = useRef<HTMLInputElement>(null);
  // Trimmed, so a space typed after a word neither starts a new search nor hides the results.
  const suggestions = useAccessorySearch(family, text.trim());
  const short = ({ name }: AccessoryChoice) => withoutPrefix(name, capitalise(family));

  /** The button that was pressed goes; the keyboard stays in the field. */
  function change(next: readonly AccessoryChoice[]): void {
    // A pressed suggestion or remove button leaves the page, and focus would be lost with it.
    onChange(next);
    searchBox.current?.focus();
  }

  function choose(pick: AccessoryChoice): void {
    // Appends without looking for duplicates, because an order may ask for the same sticker twice.
    change([...picks, pick]);
    setText('');
  }

  function takeKey(event: KeyboardEvent): void {
    // With text in the box, Escape clears it and is marked as used, which the editor's form checks
    // before closing. With an empty box it passes through and closes the editor.
    if (event.key === 'Escape' && text !== '') {
      event.preventDefault();
      setText('');
    }
    if (event.key !== 'Enter') return;
    // Runs even when there is no suggestion; otherwise Enter would submit the form around this
    // field and save the order.
    event.preventDefault();
    if (suggestions[0]) choose(suggestions[0]);
  }

  // Picks are keyed and removed by position, not by id. With the same sticker picked twice,
  // removing one leaves the other, whereas a filter by id would drop both.
  return (
    <div className="field accessory-field">
      <span>{label}</span>
      <input
        ref={searchBox}
        className="input"
        aria-label={`Add a ${family}`}
        placeholder={`Add a ${family} by name`}
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={takeKey}
      />
      {suggestions.map((pick) => (
        <button key={pick.id} type="button" className="found" onClick={() => choose(pick)}>
          <Thumbnail url={pick.imageUrl} name="" size={22} />
          <span className="cut">{short(pick)}</span>
          <Icon name="plus" size={14} />
        </button>
      ))}
      {picks.map((pick, position) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the same one may be picked twice
        <span key={position} className="picked">
          <Thumbnail url={pick.imageUrl} name="" size={20} />
          <span className="cut">{short(pick)}</span>
          <IconButton
            size="sm"
            icon="x"
            label={`Remove ${short(pick)}`}
            onClick={() => change(picks.filter((_, other) => other !== position))}
          />
        </span>
      ))}
    </div>
  );
}
