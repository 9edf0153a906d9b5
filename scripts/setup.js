// Brings a fresh checkout to where the desk can be built: the right Node.js, the packages and a
// browser. Uses nothing but Node.js, since it runs before anything is installed.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** Ends the program with one sentence that says what helps. */
export function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}

export function run(command, args, options = {}) {
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (error) throw error;
  return status ?? 1;
}

/**
 * The versions of Node.js for which SQLite's binding comes ready made, with the least minor one that
 * can build the window. Any other would ask for Python and a compiler.
 */
const NODE_VERSIONS = { 20: 19, 22: 12, 23: 0, 24: 0, 25: 0, 26: 0 };

function requireNode() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (minor >= NODE_VERSIONS[major]) return;
  const names = Object.entries(NODE_VERSIONS).map(([name, least]) =>
    least > 0 ? `${name} (from ${name}.${least})` : name,
  );
  stop(
    `Kestrova runs on Node.js ${names.slice(0, -1).join(', ')} and ${names.at(-1)}; this is ` +
      `${process.versions.node}. Install one of them from https://nodejs.org and start again.`,
  );
}

function packagesIn(lockFile) {
  try {
    return JSON.parse(readFileSync(join(root, lockFile), 'utf8')).packages;
  } catch {
    return {};
  }
}

/** Whether every package the lock file asks for lies in node_modules in that version. */
function packagesInstalled() {
  const installed = packagesIn('node_modules/.package-lock.json');
  return Object.entries(packagesIn('package-lock.json')).every(
    ([path, wanted]) =>
      path === '' || wanted.optional || installed[path]?.version === wanted.version,
  );
}

/** On Windows npm is a command file, which only a shell can start. */
function runNpm(...args) {
  return run('npm', args, { shell: process.platform === 'win32' });
}

function installPackages() {
  if (packagesInstalled()) return;
  console.log('Installing the packages the desk is built from …');
  if (runNpm('ci', '--no-audit', '--no-fund') !== 0)
    stop('The packages could not be installed. npm says why above.');
}

/** In a process of its own: one that has failed to load the binding never loads it again. */
function sqliteLoads() {
  const program = "new (require('better-sqlite3'))(':memory:').close()";
  return run(process.execPath, ['-e', program], { stdio: 'ignore' }) === 0;
}

/** The binding is compiled for one version of Node.js, and another may have taken its place since. */
function requireSqlite() {
  if (sqliteLoads()) return;
  const { node } = process.versions;
  console.log(`Fetching SQLite's binding for Node.js ${node} …`);
  runNpm('rebuild', 'better-sqlite3');
  if (sqliteLoads()) return;
  stop(
    `SQLite's binding does not load under Node.js ${node}. npm says why above. Delete the folder ` +
      'node_modules and start again.',
  );
}

/** Debian lets the superuser install by name; elsewhere a person decides how. */
function installFromDebian(names) {
  if (!existsSync('/etc/debian_version') || process.getuid?.() !== 0) return;
  console.log(`Installing ${names.join(', ')} …`);
  const quiet = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  run('apt-get', ['update', '-q'], quiet);
  run('apt-get', ['install', '-q', '-y', '--no-install-recommends', ...names], quiet);
}

async function requireBrowser() {
  const { runnerImport } = await import('vite');
  const { module } = await runnerImport(join(root, 'apps/desktop/src/platform/browsers.ts'), {
    configFile: false,
  });
  if (module.findBrowser()) return;
  installFromDebian(['chromium']);
  if (!module.findBrowser()) stop(module.BROWSER_MISSING);
}

/** What the tests play a person's computer with on Linux, by the package that brings it. */
const TEST_TOOLS = {
  procps: 'ps',
  'dbus-daemon': 'dbus-daemon',
  'gnome-keyring': 'gnome-keyring-daemon',
};

function missingTestTools() {
  const folders = (process.env.PATH ?? '').split(':');
  return Object.entries(TEST_TOOLS)
    .filter(([, program]) => !folders.some((folder) => existsSync(join(folder, program))))
    .map(([name]) => name);
}

export async function setUp() {
  requireNode();
  installPackages();
  requireSqlite();
  await requireBrowser();
}

export async function setUpTests() {
  await setUp();
  if (process.platform !== 'linux' || missingTestTools().length === 0) return;
  installFromDebian(missingTestTools());
  const missing = missingTestTools();
  if (missing.length > 0) stop(`The tests need these programs installed: ${missing.join(', ')}.`);
}
