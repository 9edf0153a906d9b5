import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '#platform/browsers.ts';
import { findWindow } from '#sandbox/desk/open-desk.ts';

// Plays somebody who has nothing but a Node.js with its npm and a clone of this checkout, with what is not
// committed yet. Prints for each Node.js and each way to begin whether the window opened and showed its page.
// Needs npm's registry, and for the disk without links a superuser and Debian's exfatprogs and exfat-fuse; not for
// Windows. Arguments narrow down what is played: `18.`, `pull`, or both.

/** Each with the npm that it came with. */
const NODES: Record<string, string> = {
  '16.20.2': '8.19.4',
  '17.9.1': '8.11.0',
  '18.20.8': '10.8.2',
  '19.8.1': '9.5.1',
  '20.20.2': '10.8.2',
  '21.7.3': '10.5.0',
  '22.12.0': '10.9.0',
  '22.14.0': '10.9.2',
  '23.11.1': '10.9.2',
  '24.11.0': '11.6.1',
  '24.24.0': '11.19.1',
  '25.9.0': '11.12.1',
  '26.15.1': '12.2.3',
};

const root = join(import.meta.dirname, '../..');
const folder = mkdtempSync(join(tmpdir(), 'kestrova-first-start-'));
const git = (cwd: string, ...words: string[]) =>
  execFileSync('git', ['-c', 'user.name=x', '-c', 'user.email=x', ...words], {
    cwd,
    encoding: 'utf8',
  });

/** What lies here as a repository to clone. The commit before its last one asks for an older package. */
function publish(): string {
  const origin = join(folder, 'origin');
  const files = git(root, 'ls-files', '-z', '--cached', '--others', '--exclude-standard');
  for (const file of files.split('\0')) {
    if (file && existsSync(join(root, file))) cpSync(join(root, file), join(origin, file));
  }
  git(origin, 'init', '-q', '-b', 'main');
  const newest = ['package.json', 'package-lock.json']
    .map((name) => join(origin, name))
    .map((file) => [file, readFileSync(file)] as const);
  const older = ['install', '--package-lock-only', '--save', 'qrcode@1.5.3'];
  execFileSync('npm', older, { cwd: origin, stdio: 'ignore' });
  git(origin, 'add', '--all');
  git(origin, 'commit', '-q', '-m', 'older');
  for (const [file, text] of newest) writeFileSync(file, text);
  git(origin, 'commit', '-q', '-a', '-m', 'newest');
  return origin;
}

/** A browser that tells how it can be driven. The desk takes the first of its names on the path. */
const browser = `#!/bin/sh\nexec '${findBrowser()}' --remote-debugging-port=0 "$@"\n`;
const programs = join(folder, 'bin');
mkdirSync(programs);
writeFileSync(join(programs, 'google-chrome-stable'), browser, { mode: 0o755 });
process.env.PATH = `${programs}:${process.env.PATH}`;
const origin = publish();

const isOlder = (version: string, than: string) =>
  version.localeCompare(than, 'en', { numeric: true }) < 0;

/** The folder of the programs of that Node.js, which stays in dist/ for the next time. */
function nodeFolder(version: string): string {
  const place = join(root, 'dist/nodes', version);
  const system = `${process.platform}-${process.arch}`;
  const name = system === 'darwin-arm64' ? `node-bin-${system}` : `node-${system}`;
  const bin = join(place, 'node_modules/.bin');
  if (existsSync(join(bin, 'npm'))) return bin;
  const words = [
    '--silent',
    '--no-audit',
    '--no-fund',
    `${name}@${version}`,
    `npm@${NODES[version]}`,
  ];
  execFileSync('npm', ['install', '--prefix', place, ...words]);
  return bin;
}

const pathWith = (version: string) =>
  `${programs}:${nodeFolder(version)}:/usr/local/bin:/usr/bin:/bin`;

/** Reaches all that it has started, and tells whether any of that is still there. */
function signalAll({ pid = 0 }: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal);
  } catch {
    return false;
  }
}

const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of running) signalAll(child, 'SIGKILL');
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1));

/** One who begins, in a checkout and a home of his own. */
class Stranger {
  checkout = mkdtempSync(join(folder, 'Jörg & desk '));
  readonly home = `${this.checkout}-home`;
  readonly env: Record<string, string>;
  readonly #log = `${this.checkout}.log`;
  #desks = 0;

  constructor(version: string) {
    mkdirSync(this.home);
    git(folder, 'clone', '-q', origin, this.checkout);
    const { NODE_EXTRA_CA_CERTS } = process.env;
    this.env = {
      HOME: this.home,
      PATH: pathWith(version),
      npm_config_cache: join(folder, 'npm-cache'),
      ...(NODE_EXTRA_CA_CERTS && { NODE_EXTRA_CA_CERTS }),
    };
  }

  log = () => readFileSync(this.#log, 'utf8');

  spawn(command: string): ChildProcess {
    const log = openSync(this.#log, 'a');
    const child = spawn(command, {
      cwd: this.checkout,
      env: this.env,
      shell: true,
      detached: true,
      stdio: ['ignore', log, log],
    });
    running.add(child);
    child.once('exit', () => running.delete(child));
    closeSync(log);
    return child;
  }

  async run(command: string): Promise<void> {
    const [code] = await once(this.spawn(command), 'exit');
    if (code !== 0) throw new Error(`${command} ended with ${code}`);
  }

  /** Starts the desk, waits for what its window and its engine show, and presses Ctrl+C. */
  async start(): Promise<void> {
    this.#desks += 1;
    const data = join(this.home, `data-${this.#desks}`);
    const desk = this.spawn(`npm start -- --headless '--user-data-dir=${data}'`);
    try {
      const page = await findWindow(data, () => desk.exitCode !== null);
      // It says so only once the engine has told it of no account.
      await page.waitForSelector('::-p-text(Add your first account)', { visible: true });
    } finally {
      await interrupt(desk);
    }
  }

  /** Starts a desk that cannot open, and has to say why. */
  async startInVain(reason: string): Promise<void> {
    const opened = await this.start().then(
      () => true,
      () => false,
    );
    if (opened || !this.log().includes(reason)) throw new Error(`nothing says "${reason}"`);
  }

  /** Presses Ctrl+C some time after the start has said something. */
  async startAndStop(said: string, afterMs: number): Promise<void> {
    const before = existsSync(this.#log) ? this.log().length : 0;
    const desk = this.spawn('npm start -- --headless');
    while (!this.log().slice(before).includes(said)) {
      if (desk.exitCode !== null) throw new Error(`the start ended without saying "${said}"`);
      await sleep(50);
    }
    await sleep(afterMs);
    await interrupt(desk);
  }
}

/** As a terminal does it; and nothing may stay. */
async function interrupt(desk: ChildProcess): Promise<void> {
  signalAll(desk, 'SIGINT');
  for (let tries = 100; tries > 0 && signalAll(desk, 0); tries -= 1) await sleep(100);
  if (signalAll(desk, 'SIGKILL')) throw new Error('something stayed after Ctrl+C');
}

/** Npm's registry, from which some packages do not come. */
async function withoutPackages(missing: RegExp, play: (registry: string) => Promise<void>) {
  const registry = execFileSync('npm', ['config', 'get', 'registry'], { encoding: 'utf8' }).trim();
  // A line that is cut would take along what else npm asks for on it, also one that has rested.
  const server = createServer({ keepAliveTimeout: 0 }, ({ url = '' }, answer) => {
    if (missing.test(url)) answer.writeHead(503).end();
    else answer.writeHead(302, { location: new URL(url.slice(1), registry).href }).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  try {
    await play(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  } finally {
    server.closeAllConnections();
    server.close();
  }
}

const NOBODY = 'http://127.0.0.1:9/';
/** No line leads anywhere. */
const NOWHERE = {
  npm_config_proxy: NOBODY,
  npm_config_https_proxy: NOBODY,
  npm_config_noproxy: '',
  npm_config_fetch_retries: '0',
};

/** What people have in their own settings, for other projects. */
const SETTINGS = `omit[]=dev
omit[]=optional
package-lock=false
engine-strict=true
install-strategy=linked
bin-links=false
`;

/** A project with workspaces, of which the desk becomes one, and with settings for its own pages. */
const OUTER = {
  private: true,
  workspaces: ['*'],
  dependencies: { ms: '2.1.3' },
  postcss: { plugins: { 'not-there': {} } },
};

const WAYS: Record<string, (stranger: Stranger, version: string) => Promise<void>> = {
  'npm start, and offline again': async (stranger) => {
    await stranger.start();
    Object.assign(stranger.env, NOWHERE);
    await stranger.start();
  },
  'npm install, npm start, git pull, npm start': async (stranger, version) => {
    git(stranger.checkout, 'reset', '-q', '--hard', 'HEAD~1');
    await stranger.run('npm install');
    await stranger.start();
    // An older one may have left out the builder, which it could not run.
    if (!isOlder(version, '22.12') && stranger.log().includes('Installing the packages'))
      throw new Error('the packages were installed twice');
    await stranger.run('git pull -q');
    await stranger.start();
    const qrcode = join(stranger.checkout, 'node_modules/qrcode/package.json');
    if (readFileSync(qrcode, 'utf8').includes('"1.5.3"'))
      throw new Error('an older package stayed');
  },
  'with settings of his own': async (stranger) => {
    writeFileSync(join(stranger.home, '.npmrc'), SETTINGS);
    stranger.env.NODE_ENV = 'production';
    await stranger.start();
  },
  'npm may install nothing new': async (stranger, version) => {
    // Only npm 11.10 and later know the other one, as does the one that an older Node.js fetches.
    const [setting, without] = ['22.14.0', '23.11.1', '24.11.0'].includes(version)
      ? ['before=2026-06-01', '--no-before']
      : ['min-release-age=3650', '--min-release-age=0'];
    writeFileSync(join(stranger.home, '.npmrc'), setting);
    await stranger.startInVain(`"npm install ${without}"`);
    if (isOlder(version, '22.14')) stranger.env.PATH = pathWith('24.24.0');
    await stranger.run(`npm install ${without}`);
    stranger.env.PATH = pathWith(version);
    await stranger.start();
  },
  'inside another project': async (stranger) => {
    const desk = stranger.checkout;
    const outer = `${desk}-outer`;
    mkdirSync(outer);
    renameSync(desk, join(outer, 'desk'));
    writeFileSync(join(outer, 'package.json'), JSON.stringify(OUTER));
    stranger.checkout = outer;
    await stranger.run('npm install --ignore-scripts');
    stranger.checkout = join(outer, 'desk');
    await stranger.start();
    if (!existsSync(join(outer, 'node_modules/ms'))) throw new Error('its packages are gone');
  },
  'on a disk without links': async (stranger) => {
    const image = `${stranger.checkout}.image`;
    rmSync(stranger.checkout, { recursive: true });
    mkdirSync(stranger.checkout);
    execFileSync('truncate', ['--size=4G', image]);
    execFileSync('mkfs.exfat', [image], { stdio: 'ignore' });
    execFileSync('mount', ['-t', 'exfat-fuse', '-o', 'loop', image, stranger.checkout]);
    try {
      git(folder, 'clone', '-q', origin, stranger.checkout);
      await stranger.start();
    } finally {
      execFileSync('umount', [stranger.checkout]);
    }
  },
  'Ctrl+C at several moments': async (stranger, version) => {
    if (isOlder(version, '22.14')) {
      await stranger.startAndStop('going on under', 700);
      await stranger.startAndStop('going on under', 2500);
    }
    await stranger.startAndStop('Installing the packages', 300);
    await stranger.startAndStop('Installing the packages', 2500);
    await stranger.startAndStop('packages in', 700);
    await stranger.start();
  },
  'two at once': async (stranger) => {
    const first = stranger.start();
    await sleep(Math.random() * 5000);
    await Promise.all([first, stranger.start()]);
  },
  'a package does not arrive, then it does': async (stranger) => {
    stranger.env.npm_config_fetch_retries = '0';
    stranger.env.npm_config_cache = join(stranger.home, 'cache');
    await withoutPackages(/binding-linux|keyring-linux/, async (registry) => {
      stranger.env.npm_config_registry = registry;
      await stranger.startInVain("check the connection to npm's registry");
    });
    delete stranger.env.npm_config_registry;
    await stranger.start();
  },
};

const wanted = process.argv.slice(2);
const isWanted = (version: string, way: string) =>
  wanted.every((part) => version.startsWith(part) || way.includes(part));
let failed = 0;
const row = (...cells: string[]) =>
  console.log(`| ${cells.map((cell, at) => cell.padEnd([8, 7, 43, 6][at] ?? 0)).join(' | ')} |`);
row('Node.js', 'npm', 'what was done', 'opened', 'seconds');
row('---', '---', '---', '---', '---');
for (const [version, npm] of Object.entries(NODES)) {
  for (const [way, play] of Object.entries(WAYS)) {
    if (!isWanted(version, way)) continue;
    const start = performance.now();
    const fault = await play(new Stranger(version), version).then(
      () => undefined,
      (error: Error) => error.message,
    );
    if (fault) failed += 1;
    const seconds = ((performance.now() - start) / 1000).toFixed(0);
    row(version, npm, way, fault ? 'no' : 'yes', fault ? `${seconds}: ${fault}` : seconds);
  }
}
if (failed === 0) rmSync(folder, { recursive: true, force: true });
else console.log(`What was said lies in ${folder}.`);
process.exit(failed === 0 ? 0 : 1);
