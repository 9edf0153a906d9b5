import { parseArgs } from 'node:util';
import { BrowserHost, type BrowserHostOptions } from '#platform/browser-host.ts';
import { errorText, outliveOversights } from '#shared/errors.ts';
import { MAKER_HAS_ADDRESS } from '#shared/hosts.ts';
import type { Send } from './fetches/fetches.ts';
import { Installation } from './release/installation.ts';
import { startApp } from './start.ts';
import { applicationDataFolder, keepFromOthers, openUserData } from './user-data.ts';

interface Collaborators
  extends Pick<BrowserHostOptions, 'browserArgs' | 'keyring' | 'openLink' | 'privateNetwork'> {
  /** The folder that the build filled. */
  built: string;
  /** Holds another build of the window, to be shown in the place of the desk's own. */
  windowFolder?: string;
  /** The engine's program. */
  engineEntry: string;
  /** Sends a request to the network. */
  send: Send;
  /** The maker's services are there, whatever addresses the build has for them. */
  playsMaker?: boolean;
}

/** Runs the desk from its command line to its end, which ends the process too. */
export async function launchDesk(collaborators: Collaborators): Promise<never> {
  // The window and the engine must not go down with a picture or a price that could not be read.
  outliveOversights();
  try {
    await run(collaborators);
  } catch (error) {
    console.error(errorText(error));
    process.exit(1);
  }
  process.exit(0);
}

async function run({
  built,
  windowFolder,
  engineEntry,
  send,
  playsMaker = false,
  ...host
}: Collaborators): Promise<void> {
  const { values: switches } = parseArgs({
    options: { 'user-data-dir': { type: 'string' }, headless: { type: 'boolean' } },
  });
  const installation = Installation.around(built);
  const packaged = installation !== null;
  const userData = openUserData(packaged, switches['user-data-dir'], applicationDataFolder());
  keepFromOthers(userData);

  const platform = await BrowserHost.start({ userData, headless: switches.headless, ...host });
  if (!platform) {
    // From a slow disk the first one may take a minute to show its window.
    console.info(
      'Kestrova is already open; its window comes forward, or shows once it has started.',
    );
    return;
  }
  const ending = await startApp({
    platform,
    userData,
    built,
    windowFolder,
    engineEntry,
    send,
    hasMaker: MAKER_HAS_ADDRESS || playsMaker,
    installation,
    windowUrl: packaged ? undefined : process.env.KESTROVA_WINDOW_URL,
  });
  // By now the folder's lock is free, or the new desk would only call this one forward.
  if (ending === 'restart') installation?.startAgain(process.argv.slice(2));
}
