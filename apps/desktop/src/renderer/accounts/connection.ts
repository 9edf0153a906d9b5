import type { SteamConnection } from '#shared/answers/accounts.ts';
import { ACCOUNT_SHUT, CS2_MISSING } from '#shared/answers/told-apart.ts';
import { formatDateTime } from '../lib/time/format.ts';

/** How an account's Steam connection reads everywhere in the window. */
interface ConnectionSummary {
  tone: 'live' | 'partial' | 'blocked' | 'offline';
  label: string;
  detail: string;
  /** The game coordinator answers, so inventory and storage units can be read. */
  gcReady: boolean;
}

/** How an account stands: by the engine's record, and by what only the window knows. */
export interface Standing {
  connection?: SteamConnection;
  /** The engine does not answer: no connection is known, and none can be made. */
  silent: boolean;
  /** This window's connect request is out. */
  connecting: boolean;
  /** It is connected by itself, after those before it. */
  queued: boolean;
}

const UNKNOWN: ConnectionSummary = {
  tone: 'partial',
  label: 'not known',
  detail: 'The Engine Runtime does not answer, so how this account stands is not known.',
  gcReady: false,
};

const QUEUED: ConnectionSummary = {
  tone: 'partial',
  label: 'waiting its turn',
  detail: 'Accounts connect one after another. This one follows by itself.',
  gcReady: false,
};

const CONNECTING: ConnectionSummary = {
  tone: 'partial',
  label: 'connecting',
  detail: 'Signing in to Steam.',
  gcReady: false,
};

export function describeStanding(standing: Standing): ConnectionSummary {
  const { connection, silent, connecting, queued } = standing;
  if (silent) return UNKNOWN;
  if (connecting) return CONNECTING;
  const isOut = connection === undefined || connection.phase === 'SIGNED_OUT';
  return queued && isOut ? QUEUED : describeConnection(connection);
}

const SIGNED_OUT: ConnectionSummary = {
  tone: 'offline',
  label: 'signed out',
  detail: 'This account has no Steam session in this window. Connect to reuse the saved session.',
  gcReady: false,
};

export function describeConnection(connection: SteamConnection | undefined): ConnectionSummary {
  if (!connection) return SIGNED_OUT;
  const { phase, steam, gc, hasSavedCredential, lastError } = connection;
  switch (phase) {
    case 'CONNECTED':
      return {
        tone: 'live',
        label: 'Steam + CS2',
        detail:
          'Signed in to Steam with a live CS2 Game Coordinator session. Inventory and storage units can be read.',
        gcReady: true,
      };
    case 'CONNECTING':
      return CONNECTING;
    case 'STEAM_ONLY':
      if (gc.detail === CS2_MISSING) {
        return { tone: 'blocked', label: 'no CS2', detail: CS2_MISSING, gcReady: false };
      }
      return {
        tone: 'partial',
        label: 'Steam only',
        detail: gc.detail
          ? `Signed in to Steam. No CS2 Game Coordinator session: ${gc.detail}. Market and wallet still work; a sync will try again.`
          : 'Signed in to Steam; no CS2 Game Coordinator session yet. Market and wallet still work, and a sync will connect one.',
        gcReady: false,
      };
    case 'BLOCKED_ELSEWHERE':
      return {
        tone: 'blocked',
        label: 'CS2 in use elsewhere',
        detail:
          gc.detail ??
          'Another computer signed into this Steam account holds the CS2 session. This desk goes on by itself once that has ended.',
        gcReady: false,
      };
    case 'DISCONNECTED':
      if (steam.kind === 'signed-out' && steam.isLocked) {
        return {
          tone: 'offline',
          label: 'sign-in not readable',
          // A closed keyring, a missing one or a damaged file: each asks for something else.
          detail: `This account's sign-in is saved, but cannot be read now. ${lastError ?? ''}`,
          gcReady: false,
        };
      }
      if (lastError?.includes(ACCOUNT_SHUT)) {
        return { tone: 'offline', label: 'shut by Steam', detail: lastError, gcReady: false };
      }
      return {
        tone: 'partial',
        label: 'disconnected',
        detail:
          steam.kind === 'signed-out' && steam.restsUntil
            ? `Steam has had too many sign-ins and takes none before ${formatDateTime(steam.restsUntil)}. The desk waits and then connects by itself.`
            : 'The Steam session in this window dropped. A retry may fix it without asking for a password or a Guard code.',
        gcReady: false,
      };
    case 'SIGNED_OUT':
      return SIGNED_OUT;
    case 'UNKNOWN':
      return {
        tone: 'partial',
        label: 'not known',
        detail:
          'The engine host tells of a state that this desktop does not know. One of the two needs an update.',
        gcReady: false,
      };
    case 'EXPIRED':
      if (!hasSavedCredential) {
        return {
          tone: 'offline',
          label: 'not connected',
          detail:
            'No saved sign-in for this account. Signing in stores one, and later launches reconnect on their own.',
          gcReady: false,
        };
      }
      return {
        tone: 'offline',
        label: 'session expired',
        detail:
          steam.kind === 'expired'
            ? `Steam rejected the stored session (${steam.reason}). Sign in again.`
            : 'Steam rejected the stored session. Sign in again.',
        gcReady: false,
      };
  }
}

export type AccountAction = 'connecting' | 'none' | 'sign-in' | 'connect';

/** The one thing a person can do about an account's connection. */
export function accountAction(
  phase: SteamConnection['phase'] | undefined,
  hasSavedCredential: boolean,
  connecting: boolean,
): AccountAction {
  if (connecting) return 'connecting';
  switch (phase) {
    case 'CONNECTING':
      return 'connecting';
    case 'CONNECTED':
    case 'UNKNOWN':
      return 'none';
    case 'EXPIRED':
      return 'sign-in';
    case 'SIGNED_OUT':
    case undefined:
      return hasSavedCredential ? 'connect' : 'sign-in';
    case 'STEAM_ONLY':
    case 'BLOCKED_ELSEWHERE':
    case 'DISCONNECTED':
      return 'connect';
  }
}
