import { type ReactNode, useRef, useState } from 'react';
import { Select } from '../kit/fields.tsx';

interface SavedSelectProps {
  label: string;
  /** As it is stored. */
  value: string;
  /** Something else is being saved. */
  disabled: boolean;
  onSave: (value: string) => Promise<void>;
  onApproach?: () => void;
  className?: string;
  children: ReactNode;
}

/**
 * A list whose choice is stored at once. Each letter typed on a closed list chooses, and would be the
 * first of a new word if the list were disabled meanwhile. So it takes on, and the last choice stays.
 */
export function SavedSelect({ value, disabled, onSave, ...rest }: SavedSelectProps) {
  const [chosen, setChosen] = useState<string | null>(null);
  const next = useRef<string | null>(null);
  const isSaving = useRef(false);

  async function choose(choice: string) {
    next.current = choice;
    setChosen(choice);
    if (isSaving.current) return;
    isSaving.current = true;
    while (next.current !== null) {
      const taken = next.current;
      next.current = null;
      await onSave(taken);
    }
    isSaving.current = false;
    setChosen(null);
  }

  return (
    <Select
      {...rest}
      value={chosen ?? value}
      disabled={disabled && chosen === null}
      onChange={choose}
    />
  );
}
