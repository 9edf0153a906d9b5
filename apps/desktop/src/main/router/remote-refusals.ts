/*
 * Maps the command types that a remote engine does not carry out for this desktop to the sentence
 * that says why. The keys are optional, so a type without an entry simply has no refusal, while a
 * key that is not a command type fails the type check.
 */
import type { DesktopCommandType } from '#shared/commands/types.ts';

/**
 * Shared by the auth commands below, so that each step of a sign-in is refused in the same words.
 */
const SIGNED_IN_THERE = 'Accounts are signed in on the engine host, not from this desktop.';
const OWN_CADENCE = 'The engine host sets its own refresh cadence.';

/** What an engine on another computer does not do for this desktop, and why. */
export const REMOTE_REFUSALS: { readonly [Type in DesktopCommandType]?: string } = {
  'session.connect':
    'The engine host signs its accounts in itself. This desktop reads what it holds and cannot connect an account for it.',
  'session.signOut':
    "The engine host owns this account's session. Signing out from here would stop the host's own reads, so it is not sent.",
  'auth.beginQr': SIGNED_IN_THERE,
  'auth.pollQr': SIGNED_IN_THERE,
  'auth.credentials': SIGNED_IN_THERE,
  'auth.guard': SIGNED_IN_THERE,
  'auth.cancel': SIGNED_IN_THERE,
  'auth.refresh': SIGNED_IN_THERE,
  'accounts.remove':
    'This account belongs to the engine host. Remove it there; this desktop only reads it.',
  'accounts.reset':
    'This account belongs to the engine host. Reset it there; this desktop only reads it.',
  'refresh.scope': OWN_CADENCE,
  'refresh.resume': OWN_CADENCE,
  'csfloat.protection':
    'Double-listing protection is set on the engine host, not from this desktop.',
};
