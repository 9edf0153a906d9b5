/*
 * Shows why a sign-in failed, in a different tone when the outcome is uncertain, and for some
 * failures offers to give up the stored sign-ins.
 */
import { useState } from 'react';
import { Button } from '../../kit/button.tsx';
import { Notice } from '../../kit/panels.tsx';
import { engine } from '../../lib/engine.ts';
import { sentenceOf } from '../../lib/sentence.ts';
import type { SignInFailure } from './wording.ts';

export function FailureNotice({ failure }: { failure: SignInFailure }) {
  return (
    <Notice role="alert" tone={failure.ambiguous ? 'unknown' : 'error'} title={failure.title}>
      {failure.detail}
      {failure.canGiveUpStored && <GiveUpStored />}
    </Notice>
  );
}

function GiveUpStored() {
  // Null until the request settles; after that the text replaces the button, also when the request
  // failed.
  const [outcome, setOutcome] = useState<string | null>(null);
  // Both outcomes end as text, so the promise does not reject and its caller can drop it.
  const giveUp = () =>
    engine.giveUpStoredSignIns().then(
      () => setOutcome('Done. Sign in again.'),
      (error: unknown) => setOutcome(sentenceOf(error)),
    );
  return outcome ? (
    <p role="status">{outcome}</p>
  ) : (
    <Button size="sm" variant="danger" onClick={() => void giveUp()}>
      Give up all stored sign-ins and keys
    </Button>
  );
}
