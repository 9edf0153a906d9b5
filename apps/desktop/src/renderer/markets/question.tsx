import type { ComponentProps } from 'react';
import { Button } from '../kit/button.tsx';

interface QuestionProps extends Omit<ComponentProps<'fieldset'>, 'onKeyDown'> {
  /** What each answer does, said in full to those who can't see the question beside it. */
  yes: string;
  no: string;
  onAnswer: (yes: boolean) => void;
}

/** The button that asked has gone, and the keyboard's place with it. */
function takeLostFocus(button: HTMLButtonElement | null): void {
  if (document.activeElement === document.body) button?.focus();
}

/** Asks in the place of the button that was pressed. Escape is "No". */
export function Question({ yes, no, onAnswer, children, ...rest }: QuestionProps) {
  return (
    <fieldset {...rest} onKeyDown={({ key }) => key === 'Escape' && onAnswer(false)}>
      <span>{children}</span>
      <Button size="sm" variant="danger" aria-label={yes} onClick={() => onAnswer(true)}>
        Yes
      </Button>
      <Button ref={takeLostFocus} size="sm" aria-label={no} onClick={() => onAnswer(false)}>
        No
      </Button>
    </fieldset>
  );
}
