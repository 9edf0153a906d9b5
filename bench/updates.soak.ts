import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { invoke, type OpenDesk, openDesk, shows } from '#sandbox/desk/open-desk.ts';
import { packageDesk } from '#sandbox/desk/packaged.ts';
import type { ReleaseStatus } from '#shared/answers/release.ts';

// Kills an installed desk at random between its check for an update and the update's installation,
// and fails unless it starts again, whole, as the old version or the new. Argument: how many kills.

const kills = Number(process.argv[2] ?? 50);
const folder = mkdtempSync(join(tmpdir(), 'kestrova-updates-'));
const [old, next] = [
  await packageDesk(folder, '0.2.4', '--sandbox'),
  await packageDesk(folder, '0.2.5', '--sandbox'),
];
const userData = join(folder, 'data');
mkdirSync(userData);
symlinkSync(next.published, join(userData, 'download-host'));

/** Every file of a version with its size. */
function contentsOf(installed: string, version: string): string {
  const files = readdirSync(join(installed, 'versions', version), {
    recursive: true,
    withFileTypes: true,
  });
  return files
    .filter((file) => file.isFile())
    .map((file) => join(file.parentPath, file.name))
    .map((file) => `${file.slice(installed.length)} ${statSync(file).size}`)
    .sort()
    .join('\n');
}
const whole = new Map([
  ['0.2.4', contentsOf(old.installed, '0.2.4')],
  ['0.2.5', contentsOf(next.installed, '0.2.5')],
]);

const status = ({ page }: OpenDesk) => invoke<ReleaseStatus>(page, { type: 'release.status' });

async function open(): Promise<OpenDesk> {
  const desk = await openDesk(userData, old.starter);
  await shows(desk.page, '::-p-text(Add your first account)');
  return desk;
}

async function download(desk: OpenDesk): Promise<void> {
  await invoke(desk.page, { type: 'release.check' });
  for (;;) {
    const { update } = await status(desk);
    if (update.phase === 'ready') return;
    if (update.phase === 'error') throw new Error(update.message);
    await sleep(50);
  }
}

function goBack(): void {
  writeFileSync(join(old.installed, 'current'), '0.2.4\n');
  rmSync(join(old.installed, 'versions', '0.2.5'), { recursive: true, force: true });
}

// One update that nobody disturbs tells how long its two halves take.
let desk = await open();
const beganMs = Date.now();
await download(desk);
const readyMs = Date.now();
await desk.close();
const [downloadMs, quitMs] = [readyMs - beganMs, Date.now() - readyMs];

const starts = new Map<string, number>();
for (let kill = 0; kill < kills; kill += 1) {
  goBack();
  desk = await open();
  if (kill % 2 === 0) {
    download(desk).catch(() => {});
    await sleep(Math.random() * downloadMs);
  } else {
    await download(desk);
    desk.process.kill('SIGTERM');
    await sleep(Math.random() * 2 * quitMs);
  }
  desk.process.kill('SIGKILL');
  await desk.ended;

  desk = await open();
  const { version } = await status(desk);
  await desk.close();
  starts.set(version, (starts.get(version) ?? 0) + 1);
  const named = readFileSync(join(old.installed, 'current'), 'utf8').trim();
  const torn = readdirSync(join(old.installed, 'versions')).filter(
    (present) => contentsOf(old.installed, present) !== whole.get(present),
  );
  if (!whole.has(version) || !whole.has(named) || torn.length > 0) {
    throw new Error(
      `After kill ${kill + 1} the desk is ${version}, and torn: ${torn}. See ${folder}`,
    );
  }
}
rmSync(folder, { recursive: true });
console.log(
  `After ${kills} kills the desk always started again, whole:`,
  Object.fromEntries(starts),
);
process.exit(0);
