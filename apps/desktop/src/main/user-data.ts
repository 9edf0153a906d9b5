import { accessSync, chmodSync, constants, mkdirSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { errorText } from '#shared/errors.ts';

/** Where programs of this person keep their data on this operating system. */
export function applicationDataFolder(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  switch (process.platform) {
    case 'win32':
      return APPDATA ?? join(homedir(), 'AppData', 'Roaming');
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support');
    default:
      return XDG_CONFIG_HOME || join(homedir(), '.config');
  }
}

/**
 * Answers the folder of this desk, and makes it when it is missing. A development build keeps away
 * from the record that the installed desk trades with.
 */
export function openUserData(
  packaged: boolean,
  explicit: string | undefined,
  applicationData: string,
): string {
  // An unset variable in a script must not spread the desk's files over the present folder.
  if (explicit === '') throw new Error('Name a folder behind --user-data-dir=, or leave it out.');
  const folder = explicit
    ? resolve(explicit)
    : join(applicationData, packaged ? 'Kestrova' : 'Kestrova Development');
  try {
    // What somebody holds and earns is nobody else's business on a shared computer.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (error) {
    throw new Error(`Kestrova cannot keep its data in ${folder}. ${errorText(error)}`);
  }
  return folder;
}

/** What the desk keeps at the top of its folder. Anything else there is somebody else's. */
const OWN_FILES =
  /^((trading|market|open-desk)\.sqlite.*|notifications-state.*|backups|browser.*|images)$/;

/**
 * Keeps every file of this process, its engine and its browser to its owner, also in a folder that
 * others may read, and those that lie there from before.
 */
export function keepFromOthers(folder: string): void {
  process.umask(0o077);
  if ((statSync(folder).mode & 0o077) === 0) return;
  for (const name of readdirSync(folder).filter((name) => OWN_FILES.test(name))) {
    const file = join(folder, name);
    try {
      chmodSync(file, statSync(file).mode & 0o700);
    } catch (error) {
      // It is another person's, or leads to a disk that is away.
      console.warn(`${name} stays as open as it is.`, errorText(error));
    }
  }
}
