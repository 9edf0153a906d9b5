import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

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

/** A development build keeps away from the record that the installed desk trades with. */
export function userDataFolder(
  packaged: boolean,
  explicit: string | undefined,
  applicationData: string,
): string {
  if (explicit !== undefined) return resolve(explicit);
  return join(applicationData, packaged ? 'Kestrova' : 'Kestrova Development');
}
