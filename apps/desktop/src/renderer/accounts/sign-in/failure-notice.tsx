import { Notice } from '../../kit/panels.tsx';
import type { SignInFailure } from './wording.ts';

export function FailureNotice({ failure }: { failure: SignInFailure }) {
  return (
    <Notice role="alert" tone={failure.ambiguous ? 'unknown' : 'error'} title={failure.title}>
      {failure.detail}
    </Notice>
  );
}
