import { type FormEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import type { StorageUnitRow } from '#shared/answers/inventory.ts';
import { IconButton } from '../../kit/button.tsx';
import type { GlyphName } from '../../kit/icon.tsx';
import { Caption, ProgressBar } from '../../kit/marks.tsx';
import { engine } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import { describeRename, type RenameNote, unitFill, unitName } from '../units.ts';

const LONGEST_NAME = 20;
const NOTE_GLYPHS: Readonly<Record<RenameNote['tone'], GlyphName>> = {
  positive: 'check',
  warn: 'alert-circle',
  quiet: 'hourglass',
};

interface UnitNameProps {
  unit: StorageUnitRow;
  /** Steam has answered, so the units are worth reading again. */
  onSettled: () => void;
}

/** A storage unit's name, which the trader may change. */
export function UnitName({ unit, onSettled }: UnitNameProps) {
  const [name, setName] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState<RenameNote | null>(null);
  const shown = unitName(unit);
  const pencil = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const wasEditing = useRef(false);
  const isEditing = name !== null;
  // Pencil and form take each other's place, and the focus goes along unless it was put elsewhere.
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    const isHere = activeElement === body || field.current?.form?.contains(activeElement);
    if (isHere && !busy && (isEditing || wasEditing.current)) {
      (field.current ?? pencil.current)?.focus();
    }
    wasEditing.current = isEditing;
  }, [isEditing, busy]);
  const wanted = (name ?? '').trim();
  const unchanged = wanted === '' || wanted === unit.label;

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (unchanged || busy) return;
    setBusy(true);
    setNote(null);
    try {
      const answer = await engine.renameStorageUnit(unit.accountId, unit.casketId, wanted);
      setNote(describeRename(answer, wanted));
      if (answer.outcome !== 'DEFINITIVELY_REJECTED') setName(null);
      onSettled();
    } catch (error) {
      setNote({ tone: 'warn', text: sentenceOf(error) });
    } finally {
      setBusy(false);
    }
  }

  function leave(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || busy) return;
    event.stopPropagation();
    event.preventDefault();
    setName(null);
  }

  return (
    <div className="unit-name">
      {!isEditing ? (
        <div className="inspector-title">
          <span className="cut">{shown}</span>
          <IconButton
            ref={pencil}
            size="sm"
            icon="pencil"
            label={`Rename ${shown}`}
            onClick={() => {
              setName(unit.label ?? '');
              setNote(null);
            }}
          />
        </div>
      ) : (
        <form aria-label={`Rename ${shown}`} onSubmit={submit} onKeyDown={leave}>
          <input
            ref={field}
            className="input"
            aria-label="New name"
            placeholder="New name"
            maxLength={LONGEST_NAME}
            disabled={busy}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <IconButton type="submit" icon="check" label="Save name" disabled={busy || unchanged} />
          <IconButton
            icon="x"
            label="Cancel rename"
            disabled={busy}
            onClick={() => setName(null)}
          />
        </form>
      )}
      {busy && <Caption icon="hourglass">Asking Steam to rename it…</Caption>}
      {note && !busy && (
        <div role="status">
          <Caption
            icon={NOTE_GLYPHS[note.tone]}
            tone={note.tone === 'quiet' ? undefined : note.tone}
          >
            {note.text}
          </Caption>
        </div>
      )}
    </div>
  );
}

export function UnitFill({ unit }: { unit: StorageUnitRow }) {
  const { used, free, full, capacity } = unitFill(unit.reportedCount);
  const state = full ? 'full' : `${free.toLocaleString()} free`;
  return (
    <div className="unit-fill">
      <ProgressBar
        value={used}
        max={capacity}
        tone={full ? 'warn' : 'accent'}
        label={`${used} of ${capacity} slots used`}
      />
      <Caption icon="archive" tone={full ? 'warn' : undefined}>
        {used.toLocaleString()} of {capacity.toLocaleString()} slots used · {state}
      </Caption>
    </div>
  );
}
