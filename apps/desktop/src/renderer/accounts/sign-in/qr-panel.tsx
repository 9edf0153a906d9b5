/*
 * Draws the QR login from the stage it is given: the code with its progress, or the failure with a
 * way to a new code. It holds no state of its own; polling replaces the stage from outside, and
 * the clock redraws the time left in between.
 */
import { Button } from '../../kit/button.tsx';
import { Caption } from '../../kit/marks.tsx';
import { type Clock, useNow } from '../../lib/time/clock.ts';
import { FailureNotice } from './failure-notice.tsx';
import type { SignInStage } from './sign-in.ts';
import { describeQr } from './wording.ts';

interface QrPanelProps {
  stage: Extract<SignInStage, { kind: 'qr' }>;
  clock: Clock;
  onBack: () => void;
  onNewCode: () => void;
}

/** The code that a phone scans, and how far that has come. */
export function QrPanel({ stage, clock, onBack, onNewCode }: QrPanelProps) {
  const now = useNow(true, clock);
  // 200 ms left reads as 1s. A pending login past its time is still drawn with its code, so the
  // panel fails on what the login reports and not on the clock alone.
  const progress = describeQr(stage.login, stage.expiresAtMs - now);
  if (progress.kind === 'failed') {
    return (
      <div className="qr-panel">
        <FailureNotice failure={progress.failure} />
        <Button variant="primary" onClick={onNewCode}>
          Show a new code
        </Button>
        <Button size="sm" variant="ghost" onClick={onBack}>
          Back
        </Button>
      </div>
    );
  }
  return (
    <div className="qr-panel">
      <img
        className="qr"
        src={stage.image}
        alt="Steam sign-in QR code"
        data-challenge={stage.challengeUrl}
      />
      <div role="status">
        <Caption icon="loader">{progress.title}</Caption>
        <div className="hint">{progress.detail}</div>
      </div>
      <Button size="sm" variant="ghost" onClick={onBack}>
        Cancel
      </Button>
    </div>
  );
}
