import type { ConnectionPhase, SteamConnection } from '#shared/answers/accounts.ts';
import { NO_SAVED_SIGN_IN, SAVED_SIGN_IN_REJECTED } from '#shared/answers/told-apart.ts';

interface Standing
  extends Pick<SteamConnection, 'steam' | 'gc' | 'hasSavedCredential' | 'lastError'> {
  connecting: boolean;
  /** It reached the game coordinator since the engine started, and nobody signed it out since. */
  everConnected: boolean;
}

/** How an account stands, in one word. The first thing that holds decides. */
export function connectionPhase(account: Standing): ConnectionPhase {
  const { steam, gc, lastError } = account;
  if (account.connecting) return 'CONNECTING';
  if (gc.state === 'BLOCKED_ELSEWHERE') return 'BLOCKED_ELSEWHERE';
  if (steam.kind === 'authenticated') return gc.state === 'CONNECTED' ? 'CONNECTED' : 'STEAM_ONLY';
  if (!account.hasSavedCredential || steam.kind === 'expired' || isExpiredSessionError(lastError)) {
    return 'EXPIRED';
  }
  return lastError !== null || account.everConnected ? 'DISCONNECTED' : 'SIGNED_OUT';
}

/** Whether only a new sign-in helps. */
function isExpiredSessionError(sentence: string | null): boolean {
  return [NO_SAVED_SIGN_IN, SAVED_SIGN_IN_REJECTED].some((part) => sentence?.includes(part));
}
