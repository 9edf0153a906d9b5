import { useState } from 'react';
import type { DesktopSettings } from '#shared/answers/settings.ts';
import { Button } from '../../kit/button.tsx';
import { Icon, Spinner } from '../../kit/icon.tsx';
import { BrandMark } from '../../kit/logos.tsx';
import { Overlay, OverlayTitle } from '../../kit/overlays.tsx';
import { Notice } from '../../kit/panels.tsx';
import { useTask } from '../../kit/task.tsx';
import { engine } from '../../lib/engine.ts';
import { holdsSession, problemText, useKestrova } from './status.ts';

interface SignInPromptProps {
  settings: DesktopSettings | null;
  /** A Steam sign-in has the window meanwhile. */
  paused: boolean;
  onSettings: (settings: DesktopSettings) => void;
}

/** Invites once for each start of the window. Once closed it stays closed, whatever follows. */
export function SignInPrompt({ settings, paused, onSettings }: SignInPromptProps) {
  const [status] = useKestrova();
  const [stage, setStage] = useState<'undecided' | 'open' | 'closed'>('undecided');
  const task = useTask();
  if (!settings || !status) return null;

  const isHidden = settings.prompts.kestrovaSignIn === 'hidden';
  if (stage === 'undecided')
    setStage(status.state === 'signedOut' && !isHidden ? 'open' : 'closed');
  if (stage === 'open' && holdsSession(status)) setStage('closed');
  if (stage !== 'open' || paused) return null;

  const skip = () => setStage('closed');
  const flip = () =>
    engine.writePrompts({ ...settings.prompts, kestrovaSignIn: isHidden ? 'show' : 'hidden' });
  return (
    <Overlay open onClose={skip} keepsOnPressBeside className="modal member-prompt">
      <div className="body scroll">
        <header>
          <BrandMark size={36} />
          <OverlayTitle>Sign in to Kestrova</OverlayTitle>
        </header>
        <p data-tone="positive">
          <Icon name="check" />
          Everything you do on Steam works without it: listing, buy orders, and moving items in and
          out of storage units.
        </p>
        <p data-tone="negative">
          <Icon name="x" />
          <span>
            <strong>Kestrova can’t use your Steam account.</strong> It works like “Sign in with
            Google”: Steam tells us who you are, never your password. Your listings and trades go
            straight from this app, never through Kestrova.
          </span>
        </p>
        {status.state === 'signingIn' ? (
          <div className="button-row" role="status">
            <Spinner />
            Approve the sign-in in your browser.
            <Button
              className="far"
              variant="subtle"
              disabled={task.busy}
              onClick={() => task.run(engine.kestrovaCancelSignIn)}
            >
              Cancel
            </Button>
          </div>
        ) : (
          <>
            {status.problem && (
              <Notice role="status" tone="error" title={problemText(status.problem)} />
            )}
            <Button
              variant="primary"
              size="lg"
              icon="log-in"
              loading={task.mark === 'sign-in'}
              disabled={task.busy}
              onClick={() => task.run(engine.kestrovaSignIn, { mark: 'sign-in' })}
            >
              Sign in with Kestrova
            </Button>
            <div className="button-row">
              <label>
                <input
                  type="checkbox"
                  checked={isHidden}
                  disabled={task.busy}
                  onChange={() => task.run(() => flip().then(onSettings))}
                />
                Don’t show this again
              </label>
              <Button className="far" variant="ghost" disabled={task.busy} onClick={skip}>
                Skip for now
              </Button>
            </div>
          </>
        )}
      </div>
    </Overlay>
  );
}
