/*
 * Packages the desk in three versions and tries them as installed copies: starting, the window's
 * scripts, the reply to every command, the check of the Node.js version and the step to a newer
 * version. The packages are built once and shared, while each desk that is started gets a data
 * folder of its own. The order matters, because the Node.js test rewrites the manifest of the
 * shipped copy and the update test changes which version the old copy runs.
 */
import { spawnSync } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { click, pressButton } from '#renderer/testing/stage.ts';
import type { DesktopCommandType } from '#shared/commands/types.ts';
import { desktopCommandSchema } from '#shared/commands/vocabulary.ts';
import { errorText } from '#shared/errors.ts';
import { findWindow, invoke, openDesk, shows, spawnDesk } from './open-desk.ts';
import { type Packaged, packageDesk } from './packaged.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-updates-'));
let shipped: Packaged;
let old: Packaged;
let next: Packaged;

beforeAll(async () => {
  [shipped, old, next] = await Promise.all([
    packageDesk(folder, '1.0.0'),
    packageDesk(folder, '0.2.4', '--sandbox'),
    packageDesk(folder, '0.2.5', '--sandbox'),
  ]);
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }));

/** What the About panel comes to read. */
const about = (page: Page) =>
  expect.poll(() => page.$eval('.settings-page > :last-child', (panel) => panel.textContent));

test('the package that ships starts outside the checkout, with its engine', async () => {
  const userData = join(folder, 'shipped-data');
  // It would ask the real hosts.
  vi.stubEnv('NODE_OPTIONS', '--import=data:text/javascript,fetch=()=>Promise.reject(Error())');
  const desk = spawnDesk(userData, shipped.starter);
  // A child gets its environment when it is spawned, so the stub can go at once, and desks started
  // later do not inherit it.
  vi.unstubAllEnvs();
  // Covers the case that an expectation fails before the desk has been stopped. Killing a process
  // that has already ended does nothing.
  onTestFinished(() => void desk.process.kill());
  await expect.poll(desk.log).toContain('Engine Runtime ready');
  desk.process.kill('SIGTERM');
  // A process that a signal ends has no exit code, so 0 means that the desk took the SIGTERM and
  // shut down by itself.
  expect(await desk.ended).toBe(0);
});

test('the package holds the window in its fast form, which names no folder of its maker', () => {
  const assets = join(shipped.installed, 'versions/1.0.0/window/assets');
  const scripts = readdirSync(assets).filter((name) => name.endsWith('.js'));
  // The working directory is the checkout, so a script that contains its path has kept something
  // of the machine that built it.
  const telling = scripts.filter((name) =>
    readFileSync(join(assets, name), 'utf8').includes(process.cwd()),
  );
  // The first value guards against an empty assets folder, where the search would find nothing and
  // pass.
  expect([scripts.length > 0, telling]).toEqual([true, []]);
});

const uuid = '00000000-0000-4000-8000-000000000001';
/**
 * Sample strings for fields with a pattern. They are tried from the left and the first that fits
 * is taken, so a new one belongs after those that it could displace.
 */
const TEXTS = ['finn', uuid, '76561197960287930', 'USD'];
const manifestToken = uuid;
const entryKey = 'offer:1';
/** What a record needs beyond the form of its fields. */
const MORE: { readonly [Type in DesktopCommandType]?: object } = {
  'store.precheck': { manifestToken },
  'command.submit': { manifestToken },
  'transfer.plan': { manifestToken },
  'transfer.submit': { manifestToken },
  'trades.entry': { entryKey },
  'trades.items': { entryKey },
  'settings.time': { time: { zone: 'UTC' } },
  'engine.connect': { url: 'http://127.0.0.1', token: '' },
};

/** The least that fits the schema. */
function leastOf(schema: z.core.JSONSchema.BaseSchema): unknown {
  // The words const and enum are reserved, hence the new names. Missing properties and required
  // lists become empty, so an object without required fields comes out as {}.
  const { const: only, enum: words, anyOf, type, properties = {}, required = [] } = schema;
  const part = (inner: unknown) => leastOf(inner as typeof schema);
  // A fixed value or the first word of an enum settles the matter before the type is looked at.
  if (only !== undefined || words) return only ?? words?.[0];
  if (anyOf) return part(anyOf[0]);
  switch (type) {
    case 'object':
      // Optional fields are left out, so the handlers also meet the barest record that they must
      // accept.
      return Object.fromEntries(required.map((name) => [name, part(properties[name])]));
    case 'array':
      // With a minItems of 2 this gives two least items, and without one an empty array.
      return Array.from({ length: schema.minItems ?? 0 }, () => part(schema.items));
    case 'string':
      // Gives undefined when no sample fits, so a field with a new pattern needs a new sample in
      // TEXTS or an entry in MORE.
      return TEXTS.find((text) => new RegExp(schema.pattern ?? '').test(text));
    case 'boolean':
      return true;
    default:
      // Numbers end up here: a minimum of 1 gives 1, and no minimum gives 0.
      return schema.minimum ?? 0;
  }
}

test('an installed desk answers or refuses every command in words of its own', async () => {
  const desk = await openDesk(join(folder, 'asked-data'), old.starter);
  onTestFinished(() => void desk.process.kill());
  // Turns both outcomes into text, so that a refusal is kept as an answer and does not end the
  // loop.
  const said = async (record: { type: string }) =>
    invoke(desk.page, record).then(
      () => 'answered',
      (error) => errorText(error),
    );
  const answers: Record<string, string> = {};
  for (const schema of desktopCommandSchema.options) {
    // With "input", fields that have a default are not required. With "any", a type that JSON
    // Schema cannot express becomes an open schema where it would otherwise throw.
    const least = leastOf(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }));
    const type = schema.shape.type.value;
    // The entry from MORE is spread last, so it wins over what the schema suggested.
    answers[type] = await said({ type, ...(least as object), ...MORE[type] });
  }
  // A refusal is a good answer here. Only the words for a missing handler or a request that
  // nothing can act on count against a command.
  const unheard = Object.entries(answers).filter(([, words]) =>
    /no handler|cannot act on this request/.test(words),
  );
  // Answers are keyed by type, so 157 is the number of different commands and has to change
  // whenever one is added or dropped.
  expect([Object.keys(answers).length, unheard]).toEqual([157, []]);
  expect(await said({ type: 'no.such' })).toContain('type: not the name of a command');
});

test('under an older Node.js the starter says which one it needs', () => {
  const file = join(shipped.installed, 'versions/1.0.0/release.json');
  const manifest = JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify({ ...manifest, node: '99.0.0' }));
  const { status, stderr } = spawnSync(process.execPath, [shipped.starter], { encoding: 'utf8' });
  expect(status).toBe(1);
  // The pattern is anchored at both ends and allows one line break, so a stack trace or a second
  // line would fail it.
  expect(stderr).toMatch(
    /^Kestrova 1\.0\.0 needs Node\.js 99\.0\.0 or later for linux on [^\n]+\n$/,
  );
});

test('a retired version fetches the next, and is that one after a press or a quit', async () => {
  const userData = join(folder, 'data');
  const host = join(userData, 'download-host');
  cpSync(next.published, host, { recursive: true });
  // Versions below 0.2.5 are retired: that covers the running 0.2.4 but not its successor, whose
  // panel must no longer show the warning.
  const retire = { below: '0.2.5', reason: 'Steam has changed its market.' };
  writeFileSync(join(host, 'desktop-policy.json'), JSON.stringify({ schema: 1, retire }));
  const current = join(old.installed, 'current');

  const desk = await openDesk(userData, old.starter);
  onTestFinished(() => void desk.process.kill());
  await signIn(desk.page, 'finn');
  await pressButton(desk.page, 'Settings');
  await click(desk.page, '.settings-rail ::-p-text(General)');
  await about(desk.page).toMatch(/Kestrova 0\.2\.4.*0\.2\.5 is ready to install/);
  await about(desk.page).toContain(`This version can no longer trade${retire.reason}`);
  // The window may be gone before the key has come up again.
  pressButton(desk.page, 'Restart to update').catch(() => {});
  expect(await desk.ended).toBe(0);

  // The old process has ended by now, so this window belongs to the version that took over. It
  // uses the same data folder, which is why finn is still signed in.
  const page = await findWindow(userData);
  onTestFinished(() => page.close().catch(() => {}));
  await shows(page, '::-p-text(finn)');
  await pressButton(page, 'Settings');
  await about(page).toContain('Kestrova 0.2.5');
  await about(page).not.toContain('can no longer trade');
  await page.close();

  // Another trader's copy, which closes its window instead.
  writeFileSync(current, '0.2.4\n');
  const otherData = join(folder, 'other-data');
  cpSync(next.published, join(otherData, 'download-host'), { recursive: true });
  const other = await openDesk(otherData, old.starter);
  onTestFinished(() => void other.process.kill());
  await shows(other.page, '::-p-text(Add your first account)');
  await pressButton(other.page, 'Settings');
  // On a slow machine the desk has checked by itself, and the button is gone.
  pressButton(other.page, 'Check for updates').catch(() => {});
  await about(other.page).toContain('0.2.5 is ready to install');
  // The order in the array matters: the file is read after the close has finished, as the switch
  // is made on quitting.
  expect([await other.close(), readFileSync(current, 'utf8')]).toEqual([0, '0.2.5\n']);
  const running = spawnSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).stdout;
  // The line break pins the end of the path, so only a process whose last argument is exactly this
  // folder would count as left running.
  expect(running).not.toContain(`--user-data-dir=${otherData}\n`);
});
