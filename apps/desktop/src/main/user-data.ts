import { accessSync, constants, mkdirSync } from 'node:fs';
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
