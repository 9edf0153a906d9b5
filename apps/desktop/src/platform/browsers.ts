import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

export const BROWSER_MISSING =
  'Kestrova shows its window in Chromium, Google Chrome or Microsoft Edge, and found none of them. Install one and start again.';

/** Chromium comes last: some systems wrap it so tightly that it cannot reach the desk's folder. */
const NAMES_ON_PATH = [
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium',
  'chromium-browser',
];

const MAC_APPLICATIONS = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function candidates(env: NodeJS.ProcessEnv): string[] {
  const below = (folders: (string | undefined)[], programs: string[]) =>
    programs.flatMap((program) =>
      folders.flatMap((folder) => (folder ? [join(folder, program)] : [])),
    );
  switch (process.platform) {
    case 'win32':
      return below(
        [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA],
        WINDOWS_PROGRAMS,
      );
    case 'darwin':
      return below(['/Applications', join(env.HOME ?? '/', 'Applications')], MAC_APPLICATIONS);
    default:
      return below((env.PATH ?? '').split(delimiter), NAMES_ON_PATH);
  }
}

/** The program files of the installed browsers, the best first. One with several names counts once. */
export function findBrowsers(env = process.env): string[] {
  const programs = candidates(env).filter(isProgram);
  const files = programs.map((program) => realpathSync(program));
  return programs.filter((_, index) => files.indexOf(files[index] ?? '') === index);
}

/** The program file of an installed browser that can show the desk, or none. */
export function findBrowser(env = process.env): string | undefined {
  return findBrowsers(env)[0];
}

const LONGEST_SCRIPT = 10_000;

/** A snap's command is a link to the program that runs all snaps, or a script that leads to it. */
export function isSnap(program: string): boolean {
  const file = realpathSync(program);
  if (basename(file) === 'snap') return true;
  return statSync(file).size < LONGEST_SCRIPT && readFileSync(file, 'utf8').includes('/snap/bin/');
}

/**
 * The browser starts things ahead of need, just while the desk's page wants the processor: two pages
 * for each window's address bar, also where it shows none, and a process for whatever page comes next.
 */
export const NOTHING_AHEAD =
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess';
