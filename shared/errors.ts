import { maskSecrets } from './secrets.ts';
import { isSmartAppControlOn } from './smart-app-control.ts';

/** What a thrown value says, fit to be stored and shown. */
export function errorText(error: unknown): string {
  const unwritable = UNWRITABLE.find(([code]) => code.test(codeOf(error)));
  if (unwritable) return unwritable[1];
  if (isUntrusted(error)) return UNTRUSTED;
  if (codeOf(error) === 'ERR_DLOPEN_FAILED' && isSmartAppControlOn()) return BLOCKED;
  return maskSecrets(error instanceof Error ? error.message : String(error));
}

const BLOCKED =
  'Smart App Control has blocked a part of Kestrova. Turn it off in Windows Security under "App & browser ' +
  'control", and start Kestrova again.';

/** Whether a server was turned down for its certificate, which Node.js does not trust. */
export function isUntrusted(error: unknown): boolean {
  const { cause } = (error ?? {}) as { cause?: unknown };
  return /^(UNABLE_TO|SELF_SIGNED|DEPTH_ZERO)_/.test(codeOf(cause ?? error));
}

const UNTRUSTED =
  "The server's certificate is not trusted. A virus scanner, a proxy or the login page of a Wi-Fi may " +
  'answer in its place. Log in to the Wi-Fi, or start Kestrova under the newest Node.js' +
  // There the desk takes what it needs of the system's certificates by itself.
  (process.platform === 'win32' ? '.' : ' with NODE_USE_SYSTEM_CA=1.');

const codeOf = (error: unknown): string => String((error as { code?: unknown } | null)?.code);

/**
 * SQLite has found a file that is none of its own, or one whose content is spoilt, or the disk does
 * not give a part of it back. A spoilt index has a code of its own, SQLITE_CORRUPT_INDEX.
 */
const DAMAGED = /^SQLITE_(NOTADB|CORRUPT|IOERR_READ|IOERR_CORRUPTFS)/;

/** What keeps us from writing to a file, and says nothing of what was to be written. */
const UNWRITABLE: readonly [RegExp, string][] = [
  [
    DAMAGED,
    'A part of the file that holds this is damaged. Kestrova saves what can be read of it. Try again in a moment.',
  ],
  [
    /^(SQLITE_FULL|ENOSPC)/,
    'The disk is full, so nothing could be written. Make room, then try again.',
  ],
  [
    /^SQLITE_(BUSY|LOCKED)/,
    'Another program is using the file that this is written to. Try again in a moment.',
  ],
  [
    /^SQLITE_(READONLY|IOERR|CANTOPEN)/,
    'The disk could not be written to. Check that it is connected and writable, then try again.',
  ],
];

/** Whether the same could be written later. */
export function isUnwritable(error: unknown): boolean {
  return UNWRITABLE.some(([code]) => code.test(codeOf(error)));
}

export function isDiskFull(error: unknown): boolean {
  return /^(SQLITE_FULL|ENOSPC)/.test(codeOf(error));
}

/** Whether a part of a SQLite file, or all of it, can't be read any more. */
export function isDamagedDatabase(error: unknown): boolean {
  return DAMAGED.test(codeOf(error));
}

/**
 * Keeps this process running when a promise fails that nobody waits for, which its log then tells,
 * and when nobody reads that log any more.
 */
export function outliveOversights(): void {
  process.on('unhandledRejection', (reason) => {
    const trace = reason instanceof Error ? reason.stack : undefined;
    console.error('Unhandled rejection:', trace ? maskSecrets(trace) : errorText(reason));
  });
  for (const log of [process.stdout, process.stderr]) log.on('error', () => {});
}
