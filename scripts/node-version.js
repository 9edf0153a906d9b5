// Has each program run under a Node.js that is new enough. Written as Node.js 12 reads it, and so are the
// programs that load all else only then.
import { spawn, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const { engines } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));

/** The oldest Node.js that the desk runs on. */
export const OLDEST_NODE = engines.node.replace('>=', '');
const isNew = (version) => version.localeCompare(OLDEST_NODE, 'en', { numeric: true }) >= 0;

/** Runs the rest of a program: here, or from its beginning under a newer Node.js, which npm has too. */
export function underNewNode(program) {
  const { node } = process.versions;
  if (isNew(node)) return program();
  console.log(
    `Kestrova needs Node.js ${OLDEST_NODE} or later, and this is ${node}: going on under 24 …`,
  );
  const newer = nodeFromNpm();
  // npm runs under the Node.js that it finds there.
  process.env.PATH = dirname(newer) + delimiter + process.env.PATH;
  const again = spawn(newer, process.argv.slice(1), { stdio: 'inherit' });
  passSignals(again);
  again.on('exit', (code) => process.exit(code === null ? 1 : code));
}

/**
 * Lets another program that runs in this terminal end in order, and this one wait for it. Ctrl+C reaches it by
 * itself. On Windows so does a closed terminal, and to pass a signal on would end it at once.
 */
export function passSignals(other) {
  process.on('SIGINT', () => {});
  for (const signal of ['SIGTERM', 'SIGHUP']) {
    process.on(signal, () => process.platform !== 'win32' && other.kill(signal));
  }
}

/** Where a Node.js 24 lies that npm has put below dist/, now or earlier. */
function nodeFromNpm() {
  const system = `${process.platform === 'win32' ? 'win' : process.platform}-${process.arch}`;
  const name = system === 'darwin-arm64' ? `node-bin-${system}` : `node-${system}`;
  const folder = join(root, 'dist/node/node_modules', name, 'bin');
  const newer = join(folder, process.platform === 'win32' ? 'node.exe' : 'node');
  // One that came for an earlier desk may be too old for this one, and would look for a newer without end.
  const serves = () => isNew(String(spawnSync(newer, ['--version']).stdout || '').slice(1));
  if (serves()) return newer;
  // On Windows npm is a command file, which only a shell can start, so no word may need quotes.
  const words = ['install', '--prefix', 'dist/node', '--no-audit', '--no-fund', `${name}@24`];
  const shell = process.platform === 'win32';
  spawnSync('npm', words, { cwd: root, stdio: 'inherit', shell });
  if (serves()) return newer;
  console.error(
    'npm could not fetch it. Install Node.js 24 or later from https://nodejs.org and start again.',
  );
  return process.exit(1);
}
