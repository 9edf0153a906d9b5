import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react';
import { sentenceOf } from '../lib/sentence.ts';
import { Button } from './button.tsx';
import { Field } from './fields.tsx';
import { Modal } from './overlays.tsx';
import { Notice } from './panels.tsx';

interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /** What a person has to type, to the letter, before the action may run. */
  phrase: string;
  confirmLabel: string;
  busyLabel: string;
  /** Why the action cannot run now. */
  blocked?: string | null;
  /** May take time and may fail with a sentence. The caller closes the dialog. */
  onConfirm: () => Promise<void>;
  onClose: () => void;
  children: ReactNode;
}

/** Asks for proof that a person means an action that cannot be undone. */
export function ConfirmDialog({ open, ...props }: ConfirmDialogProps) {
  const [opening, setOpening] = useState({ open, count: 0 });
  if (open !== opening.open) setOpening({ open, count: opening.count + 1 });
  // Each opening starts with an empty box and no old error.
  return <Confirmation key={opening.count} open={open} {...props} />;
}

function Confirmation({
  open,
  title,
  phrase,
  confirmLabel,
  busyLabel,
  blocked,
  onConfirm,
  onClose,
  children,
}: ConfirmDialogProps) {
  const [typed, setTyped] = useState('');
  const [running, setRunning] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const textBox = useRef<HTMLInputElement>(null);
  const formId = useId();
  const confirmed = typed.trim() === phrase && !blocked;

  async function confirm(event: FormEvent) {
    event.preventDefault();
    if (!confirmed || running) return;
    setRunning(true);
    setError(null);
    try {
      await onConfirm();
    } catch (failure) {
      setError(sentenceOf(failure));
    } finally {
      setRunning(false);
    }
  }

  return (
    <Modal
      open={open}
      title={title}
      icon="alert-triangle"
      onClose={onClose}
      dismissable={!running}
      initialFocus={textBox}
      footer={
        <>
          <Button variant="ghost" disabled={running} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="danger"
            loading={running}
            disabled={!confirmed}
          >
            {running ? busyLabel : confirmLabel}
          </Button>
        </>
      }
    >
      {children}
      {blocked && <Notice tone="warn" role="status" title={blocked} />}
      <form id={formId} onSubmit={confirm}>
        <Field label={`Type ${phrase} to confirm`}>
          <input
            ref={textBox}
            className="input"
            value={typed}
            spellCheck={false}
            autoComplete="off"
            // A disabled box would drop the focus, and the keyboard with it.
            readOnly={running || Boolean(blocked)}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
      </form>
      {error && <Notice tone="error" role="alert" title={error} />}
    </Modal>
  );
}
