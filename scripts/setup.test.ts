import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

const FILES = ['scripts/setup.js', 'scripts/load-packages.js', 'shared/errors.ts'];
const LOADED_BY_THEM = ['shared/secrets.ts', 'shared/smart-app-control.ts'];

const lockFile = (version: string) =>
  JSON.stringify({ packages: { 'node_modules/rolldown': { version } } });

/** Stands in for npm: notes each installation, and brings packages of one line. */
const npmWithout = (missing = '') => `#!/bin/sh
echo "$1" >>installations
rm -rf node_modules
for package in rolldown lightningcss @napi-rs/keyring; do
  [ $package = '${missing}' ] && continue
  mkdir -p node_modules/$package && echo '1;' >node_modules/$package/index.js
done
cp package-lock.json node_modules/.package-lock.json`;

function openCheckout() {
  const root = mkdtempSync(join(tmpdir(), 'kestrova set-up-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const write = (file: string, text: string) =>
    writeFileSync(join(root, file), text, { mode: 0o755 });
  mkdirSync(join(root, 'scripts'));
  for (const file of [...FILES, ...LOADED_BY_THEM]) cpSync(file, join(root, file));
  write('package-lock.json', lockFile('1.0.0'));
  write('npm', npmWithout());
  const words = ['-e', "import('./scripts/setup.js').then(({ setUp }) => setUp())"];
  const PATH = `${root}:${process.env.PATH}`;
  const env = { ...process.env, PATH, KESTROVA_NPM: '', npm_execpath: join(root, 'npm-cli.js') };
  const setUp = () => spawnSync(process.execPath, words, { cwd: root, env, encoding: 'utf8' });
  const beginSetUp = () => spawn(process.execPath, words, { cwd: root, env, stdio: 'ignore' });
  const installations = () =>
    readFileSync(join(root, 'installations'), 'utf8').split('\n').length - 1;
  const install = () => spawnSync('./npm', ['install'], { cwd: root });
  return { root, write, setUp, beginSetUp, install, installations };
}

type Checkout = ReturnType<typeof openCheckout>;

test.skipIf(process.platform === 'win32').each<[string, number, (checkout: Checkout) => void]>([
  ['nothing has changed', 1, () => {}],
  ['the lock file is another one', 2, ({ write }) => write('package-lock.json', lockFile('1.0.1'))],
  ['somebody has installed them again', 2, ({ install }) => install()],
  [
    'a package loads no more',
    2,
    ({ write }) =>
      write('node_modules/rolldown/index.js', 'throw new Error("made for another system")'),
  ],
])(
  'where %s since the first start, the packages were installed %i times',
  (_what, times, change) => {
    const checkout = openCheckout();
    expect(checkout.setUp()).toMatchObject({ status: 0, stderr: '' });
    change(checkout);
    expect(checkout.setUp()).toMatchObject({ status: 0, stderr: '' });
    expect(checkout.installations()).toBe(times);
  },
);

test.skipIf(process.platform === 'win32')(
  'a package that npm silently left out is named, and comes with the next start',
  () => {
    const { write, setUp, installations } = openCheckout();
    write('npm', npmWithout('lightningcss'));
    const { status, stderr } = setUp();
    expect(status).toBe(1);
    expect(stderr).toMatch(
      /^lightningcss: .*\n.*check the connection to npm's registry and start again\.\n$/,
    );
    write('npm', npmWithout());
    expect(setUp().status).toBe(0);
    expect(installations()).toBe(2);
  },
);

test.skipIf(process.platform === 'win32')(
  'Ctrl+C ends npm itself, also where its command is that of another program',
  async () => {
    const { root, write, beginSetUp } = openCheckout();
    const noteProcess = "require('node:fs').writeFileSync('at-work', String(process.pid))";
    write('npm-cli.js', `${noteProcess}; setTimeout(() => {}, 20_000);`);
    write('npm', `#!/bin/sh\n'${process.execPath}' npm-cli.js\nexit 1`);
    const start = beginSetUp();
    const npm = () => Number(readFileSync(join(root, 'at-work'), 'utf8'));
    await expect.poll(npm, { timeout: 10_000 }).toBeGreaterThan(0);
    start.kill('SIGINT');
    await once(start, 'exit');
    expect(() => process.kill(npm(), 0)).toThrow('ESRCH');
  },
);
