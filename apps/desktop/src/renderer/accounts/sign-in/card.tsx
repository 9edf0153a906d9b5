/*
 * Draws the dialog that signs a Steam account in, by password and Guard code, by QR code or from a
 * saved session. One SignIn object holds the state while the card is mounted: typing and presses
 * go to its methods, and what it publishes in its store decides what is drawn next. The stage
 * picks between form, Guard prompt and QR panel, a pending step locks the inputs, and a failure
 * shows once nothing is pending. Leaving has to go through abandon(), since unmounting stops the
 * polling but does not cancel the login at Steam.
 */
import { useEffect, useRef, useState } from 'react';
import { Avatar } from '../../kit/avatar.tsx';
import { Button } from '../../kit/button.tsx';
import { Field } from '../../kit/fields.tsx';
import { Icon } from '../../kit/icon.tsx';
import { bringIntoSight } from '../../kit/into-sight.ts';
import { Caption } from '../../kit/marks.tsx';
import { Overlay, OverlayTitle } from '../../kit/overlays.tsx';
import { Notice } from '../../kit/panels.tsx';
import { Pill } from '../../kit/toggles.tsx';
import { useStore } from '../../lib/store.ts';
import { createClock, useNow } from '../../lib/time/clock.ts';
import type { AccountCard } from '../account-card.ts';
import {
  guardCodeIssue,
  isGuardCodeSendable,
  secondsUntilCodeRotation,
  stepLabel,
} from '../steam-guard.ts';
import { FailureNotice } from './failure-notice.tsx';
import { QrPanel } from './qr-panel.tsx';
import { SavedAccounts, useSavedAccounts } from './saved-accounts.tsx';
import { type ReportedAccount, SignIn, type SignInState } from './sign-in.ts';
import { describeGuardMethods, waitingDetail } from './wording.ts';

// Codes rotate on the half minute, so a slower clock would show a second that has passed.
const halfSeconds = createClock(500);

interface SignInCardProps {
  /**
   * Called at most once for a mounted card, and possibly after it has gone, because a sign-in that
   * Steam finishes late is still reported.
   */
  onSignedIn: (account: ReportedAccount) => void;
  /**
   * Runs when the person leaves, not after a successful sign-in, so closing the card then is up to
   * onSignedIn.
   */
  onClose: () => void;
  /** The accounts whose Steam session stands now. */
  connected: ReadonlySet<string>;
  /**
   * Replaces the heading that is otherwise made from the account.
   */
  title?: string;
  /** Signs in this account and no other. */
  account?: AccountCard;
}

export function SignInCard({ onSignedIn, onClose, connected, title, account }: SignInCardProps) {
  const heading = account ? `Sign in as ${account.accountName}` : 'Connect a Steam account';
  // Built once, on the first render, with the props of that moment. A later change of account
  // would alter the heading but not whom this object signs in, so another account needs a fresh
  // mount.
  const [signIn] = useState(() => new SignIn(onSignedIn, account));
  const state = useStore(signIn.store);
  // close() marks the object as closed, so a prompt or QR code that arrives afterwards is
  // cancelled at Steam instead of shown. open() takes that mark back, because React may run the
  // effect again on the same object after a cleanup.
  useEffect(() => {
    signIn.open();
    return () => signIn.close();
  }, [signIn]);
  // For a named account the list is not read and stays empty, which also keeps the overlay narrow
  // and leaves the saved accounts out.
  const saved = useSavedAccounts(account === undefined);
  // The overlay reads this for its initial focus; CredentialsForm points it at the username or the
  // password input.
  const first = useRef<HTMLInputElement>(null);
  const busy = state.pending !== null;
  // The saved accounts and the mode pills work only at this stage. choose() changes the mode and
  // leaves the stage alone, so switching during a Guard prompt would hide the prompt while its
  // login went on being polled.
  const atStart = state.stage.kind === 'form';

  function leave(): void {
    // This comes before onClose() because the cancel needs the session handle in the current
    // stage. The footer button gets here even while an attempt runs, when the overlay itself
    // cannot be dismissed.
    signIn.abandon();
    onClose();
  }

  return (
    <Overlay
      open
      onClose={leave}
      dismissable={!busy}
      keepsOnPressBeside
      className="modal sign-in"
      wide={saved.length > 0}
      initialFocus={first}
    >
      <div className="body scroll">
        <header>
          {account ? (
            <Avatar name={account.accountName} photo={account.avatarRef} size={44} square />
          ) : (
            <Icon name="log-in" size={20} />
          )}
          <OverlayTitle>{title ?? heading}</OverlayTitle>
          <p className="lead">{leadOf(account, saved.length > 0)}</p>
        </header>
        {saved.length > 0 && (
          <SavedAccounts
            accounts={saved}
            connected={connected}
            disabled={busy || !atStart}
            onReconnect={(accountId) => void signIn.reconnect(accountId)}
          />
        )}
        <div className="modes">
          <Pill
            icon="key"
            selected={state.mode === 'credentials'}
            disabled={busy || !atStart}
            onClick={() => signIn.choose('credentials')}
          >
            Password &amp; Guard code
          </Pill>
          <Pill
            icon="qr-code"
            selected={state.mode === 'qr'}
            disabled={busy || !atStart}
            onClick={() => signIn.choose('qr')}
          >
            QR code
          </Pill>
        </div>
        {state.mode === 'credentials' ? (
          <CredentialsForm
            signIn={signIn}
            state={state}
            first={first}
            named={account !== undefined}
          />
        ) : state.stage.kind === 'qr' ? (
          <QrPanel
            stage={state.stage}
            clock={halfSeconds}
            onBack={() => signIn.startOver()}
            onNewCode={() => {
              // Stops the polling of the old code first. Otherwise its "no longer active" answer
              // could arrive while the new code is being fetched and end that attempt with a
              // failure. The stage stays at the old code meanwhile, so the panel does not vanish.
              signIn.abandon();
              // The promise can be dropped, since SignIn catches what goes wrong and publishes it
              // as the failure.
              void signIn.showQr();
            }}
          />
        ) : (
          <div className="qr-start">
            <p className="hint">
              Open the Steam mobile app, go to Steam Guard, and scan the code that appears here.
            </p>
            <Button
              variant="primary"
              size="lg"
              disabled={busy}
              onClick={() => void signIn.showQr()}
            >
              Show QR code
            </Button>
          </div>
        )}
        {/* In a low window the end of the card lies beyond its edge. */}
        {state.pending && (
          <div ref={bringIntoSight} className="outcome">
            <Progress {...state.pending} onCancel={() => signIn.cancelWait()} />
          </div>
        )}
        {state.failure && !busy && (
          <div ref={bringIntoSight} className="outcome">
            <FailureNotice failure={state.failure} />
          </div>
        )}
      </div>
      <footer>
        <Button size="sm" variant="ghost" icon="arrow-left" onClick={leave}>
          Back to the accounts
        </Button>
        {state.stage.kind === 'guard' && !busy && (
          <Button size="sm" variant="ghost" onClick={() => signIn.startOver()}>
            Start over
          </Button>
        )}
      </footer>
    </Overlay>
  );
}

function leadOf(account: AccountCard | undefined, hasSaved: boolean): string {
  // Has to be tested before the plain account check, which would match these accounts too.
  if (account?.hasSession) {
    return 'Steam will not accept the saved session for this account. It needs the password and a Guard code once more.';
  }
  if (account) {
    return 'This account has no saved sign-in yet. Signing in stores one, and later launches reconnect on their own.';
  }
  // The list starts out empty and fills once it has been read, so this sentence can change shortly
  // after the card opens.
  return hasSaved
    ? 'Pick a saved account, or sign in with a password or a QR code.'
    : 'Sign in with your password and a Guard code, or scan a QR code with the Steam app. The app never asks for or stores a 2FA secret.';
}

interface CredentialsFormProps {
  signIn: SignIn;
  state: SignInState;
  /**
   * Filled in by the form with whichever input should take the focus when the card opens.
   */
  first: React.RefObject<HTMLInputElement | null>;
  /** The account is settled, so its name stands and the password comes first. */
  named: boolean;
}

/**
 * One form serves both the start and the Guard prompt. When Steam asks for a code, the username
 * and password inputs unmount while the code input stays in place and keeps its text.
 * SignIn.submit() decides from the stage what the same button sends.
 */
function CredentialsForm({ signIn, state, first, named }: CredentialsFormProps) {
  const { stage, username, password, code, pending, focus } = state;
  const usernameField = useRef<HTMLInputElement>(null);
  const passwordField = useRef<HTMLInputElement>(null);
  const codeField = useRef<HTMLInputElement>(null);
  const now = useNow(true, halfSeconds);
  const busy = pending !== null;
  const asked = stage.kind === 'guard';
  const rotation = secondsUntilCodeRotation(now);
  // A code that came by e-mail stays as it is.
  const phoneClock =
    asked && stage.methods.includes('device-code')
      ? ` The code on the phone changes in ${rotation}s.`
      : '';
  // Judges the code as it is stored, after type() has normalised what was typed.
  const issue = guardCodeIssue(code);

  // While an attempt runs, the fields are read-only: a disabled one would drop the focus. At first
  // the card gives it, which remembers where it came from and brings it back there.
  const isFirst = useRef(true);
  // Runs when an attempt ends and when SignIn publishes a new focus record. The record counts by
  // identity, so a second refused code brings the focus back although the field is "code" both
  // times. Returning from the QR mode mounts the form anew, and the skipped first run then leaves
  // the focus where it is.
  useEffect(() => {
    if (busy) return;
    if (isFirst.current) {
      isFirst.current = false;
      return;
    }
    const fields = { username: usernameField, password: passwordField, code: codeField };
    // The username and password refs are null during a Guard prompt, and the call is then skipped.
    fields[focus.field].current?.focus();
  }, [busy, focus]);

  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page again, losing
        // the sign-in.
        event.preventDefault();
        // Enter in a field arrives here as well. submit() takes the values from the store and
        // returns at once while something is pending.
        void signIn.submit();
      }}
    >
      {!asked && (
        <>
          <Field label="Steam username">
            <input
              ref={(element) => {
                usernameField.current = element;
                // Just one of the two inputs may write this ref. React clears and sets an inline
                // callback ref again on each render, so two writers would overwrite each other.
                if (!named) first.current = element;
              }}
              className="input"
              data-size="lg"
              value={username}
              readOnly={named || busy}
              autoComplete="off"
              spellCheck={false}
              onChange={(event) => signIn.type('username', event.target.value)}
            />
          </Field>
          <Field label="Password" hint="Not saved.">
            <input
              ref={(element) => {
                passwordField.current = element;
                // With a settled account the username is read-only, so typing starts here.
                if (named) first.current = element;
              }}
              className="input"
              data-size="lg"
              type="password"
              value={password}
              readOnly={busy}
              autoComplete="off"
              onChange={(event) => signIn.type('password', event.target.value)}
            />
          </Field>
        </>
      )}
      <Field
        label="Steam Guard code"
        hint={
          asked
            ? `${describeGuardMethods(stage.methods)}${phoneClock}`
            : `Optional. Enter one now to send it when Steam asks, or you will be asked next. Codes change in ${rotation}s.`
        }
      >
        <input
          ref={codeField}
          className="input guard-code"
          data-size="lg"
          value={code}
          placeholder="XXXXX"
          maxLength={10}
          readOnly={busy}
          autoComplete="one-time-code"
          spellCheck={false}
          onChange={(event) => signIn.type('code', event.target.value)}
        />
      </Field>
      {issue && <Caption tone="warn">{issue}</Caption>}
      <Button
        type="submit"
        variant="primary"
        size="lg"
        disabled={
          busy || (asked ? !isGuardCodeSendable(code) : username.trim() === '' || password === '')
        }
      >
        {asked ? 'Verify code' : 'Sign in'}
      </Button>
    </form>
  );
}

/**
 * Extends the pending record, which lets the card spread it straight into Progress.
 */
interface ProgressProps extends NonNullable<SignInState['pending']> {
  onCancel: () => void;
}

function Progress({ step, startedAt, onCancel }: ProgressProps) {
  const now = useNow(true, halfSeconds);
  // Gives null for the first four seconds, so a quick answer shows the title alone; at 4000 ms a
  // credentials start reads "Waiting on Steam (4s)." Each attempt sets its own startedAt, so a
  // code sent right after the prompt counts from zero again.
  const detail = waitingDetail(step, now - startedAt);
  return (
    <Notice
      tone="connecting"
      role="status"
      title={stepLabel(step)}
      action={
        <Button size="sm" variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
      }
    >
      {detail}
    </Notice>
  );
}
