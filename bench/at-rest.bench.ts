import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { openSection } from '#renderer/testing/open-section.ts';
import { csfloatKeyOf } from '#sandbox/csfloat/state.ts';
import { invoke, type OpenDesk, openDesk } from '#sandbox/desk/open-desk.ts';
import { signIn, signInMember } from '#sandbox/desk/sign-in.ts';
import { newWorldState } from '#sandbox/world.ts';
import { print } from './figures.ts';
import { tenTraders } from './ten-traders.ts';

// How much of a core a desk takes that nobody touches, with ten accounts connected to both venues and
// the portfolio shown. The simulated venues live in the engine's process and are counted with it, so
// the desk alone takes less. Argument: over how many minutes; in twenty most is read once.

const [minutes = 20] = process.argv.slice(2).map(Number);
const MINUTE_MS = 60_000;
const MOST_PERCENT = 1;
const TICKS_A_SECOND = Number(execFileSync('getconf', ['CLK_TCK'], { encoding: 'utf8' }));

/** The processor time that the desk's processes have taken, and the children they have seen end. */
function secondsOf(shell: number): Record<'shell' | 'engine' | 'browser', number> {
  const seconds = { shell: 0, engine: 0, browser: 0 };
  const all = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const [, name, rest = ''] =
          /\((.*)\) (.*)/.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? [];
        const fields = rest.split(' ').map(Number);
        const ticks = fields.slice(11, 15).reduce((sum, part) => sum + part, 0);
        return [{ pid: Number(pid), name, parent: fields[1], seconds: ticks / TICKS_A_SECOND }];
      } catch {
        // It has ended meanwhile.
        return [];
      }
    });
  const count = (pid: number, part: keyof typeof seconds) => {
    seconds[part] += all.find((one) => one.pid === pid)?.seconds ?? 0;
    for (const child of all.filter(({ parent }) => parent === pid)) {
      const isEngine = child.name?.startsWith('Kestrova Engine');
      count(child.pid, part === 'shell' ? (isEngine ? 'engine' : 'browser') : part);
    }
  };
  count(shell, 'shell');
  return seconds;
}

const userData = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
const traders = tenTraders(new Date());
writeFileSync(join(userData, 'sandbox-world.json'), JSON.stringify(newWorldState(traders)));
const desk = await openDesk(userData, resolve('dist/sandbox/sandbox-desk.js'));

async function comeToRest({ page }: OpenDesk): Promise<void> {
  await signInMember(page);
  for (const { accountName: accountId } of traders) {
    await signIn(page, accountId);
    const apiKey = csfloatKeyOf(accountId);
    await invoke(page, { type: 'marketplace.connect', accountId, venue: 'csfloat', apiKey });
  }
  await page.locator('.account-tab ::-p-text(All accounts)').click();
  await openSection(page, 'Portfolio');
  // The float curves of so many skins come one after another.
  while (!(await page.$('[aria-label="Float value"][data-state=ready]'))) await pause(1000);
  // A driver that listens would make the browser work.
  await page.browser().disconnect();
  await pause(3 * MINUTE_MS);
}

async function restingSeconds({ process: { pid = 0 } }: OpenDesk) {
  const before = secondsOf(pid);
  await pause(minutes * MINUTE_MS);
  const after = secondsOf(pid);
  return {
    shell: after.shell - before.shell,
    engine: after.engine - before.engine,
    browser: after.browser - before.browser,
  };
}

const taken = await comeToRest(desk)
  .then(() => restingSeconds(desk))
  .finally(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
  });
const percent = (part: keyof typeof taken) => (taken[part] / (minutes * 60)) * 100;
const parts = (['shell', 'engine', 'browser'] as const).map(
  (part) => `${part} ${percent(part).toFixed(2)} %`,
);
const whole = percent('shell') + percent('engine') + percent('browser');
print(
  `at rest ${whole.toFixed(2)} % of a core (${parts.join(', ')})`,
  whole > MOST_PERCENT && `take less than ${MOST_PERCENT} %`,
);
