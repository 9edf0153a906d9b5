import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { click, pressButton, typeOver } from '#renderer/testing/stage.ts';
import { imageUrl } from '#shared/images.ts';
import { csfloatKeyOf } from '../csfloat/state.ts';
import { invoke, type OpenDesk, openDesk, shows } from './open-desk.ts';
import { signIn, signInMember } from './sign-in.ts';

const folder = mkdtempSync(join(tmpdir(), 'kestrova-settings-'));
const accountIds = ['quinn', 'finn'];
let desk: OpenDesk;

const digest = (algorithm: string, text: string) =>
  createHash(algorithm).update(text).digest('hex');
/** The files of an account's avatar, in its two sizes. */
const picturesOf = (name: string) =>
  [64, 96].map(
    (size) => `${digest('sha256', imageUrl(`avatar:${digest('sha1', name)}`, size) ?? '')}.jpg`,
  );

beforeAll(async () => {
  mkdirSync(join(folder, 'images'));
  for (const file of accountIds.flatMap(picturesOf))
    writeFileSync(join(folder, 'images', file), 'a picture');
  desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  await signInMember(desk.page);
  for (const name of accountIds) await signIn(desk.page, name);
});

afterAll(async () => {
  desk.process.kill('SIGTERM');
  await desk.ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/** The tables of a database that have a row of the account. */
function tablesWith(file: string, accountId: string): string[] {
  const database = new Database(join(folder, file), { readonly: true });
  const tables = database
    .prepare<[], string>(
      `SELECT t.name FROM sqlite_schema t, pragma_table_info(t.name) c WHERE t.type = 'table' AND c.name = 'account_id'`,
    )
    .pluck()
    .all()
    .filter((table) =>
      database.prepare(`SELECT 1 FROM ${table} WHERE account_id = ?`).get(accountId),
    );
  database.close();
  return tables;
}

function keptOf(accountId: string) {
  const text = (file: string) => readFileSync(join(folder, file), 'utf8');
  return {
    record: tablesWith('trading.sqlite', accountId).length > 0,
    values: tablesWith('market.sqlite', accountId).length > 0,
    credentials:
      text('credentials.enc.json').match(new RegExp(`"[^"]*${accountId}[^"]*":`, 'g'))?.length ?? 0,
    settings: text('settings.json').includes(accountId),
    pictures: picturesOf(accountId).filter((file) =>
      readdirSync(join(folder, 'images')).includes(file),
    ).length,
  };
}

const turnTo = (label: string) => click(desk.page, `.settings-rail ::-p-text(${label})`);

async function giveKey(key: string, answer: string): Promise<void> {
  await typeOver(desk.page, '.key-form input', key);
  await desk.page.keyboard.press('Enter');
  await shows(desk.page, `.settings-page ::-p-text(${answer})`);
}

test('a key connects CSFloat, and a wrong one in its place changes nothing', async () => {
  const { page } = desk;
  await pressButton(page, 'Settings');
  await pressButton(page, 'Open CSFloat settings');
  await giveKey(csfloatKeyOf('quinn'), 'Nothing was saved or replaced.');
  await giveKey(csfloatKeyOf('finn'), 'Connected to CSFloat account');
  await giveKey('not-a-key', 'The saved connection is unchanged.');
  await click(page, '::-p-aria([name="Away"][role="checkbox"])');
  await shows(page, '.settings-rail .dot[data-tone=blocked]');
  expect(await page.$eval('.key-form input', ({ value }) => value)).toBe('');
});

test('nothing is left of a removed account, and the other keeps all of its own', async () => {
  const { page } = desk;
  const launch = { signIn: true, cs2: true };
  for (const accountId of accountIds) {
    await invoke(page, { type: 'settings.launch', accountId, launch });
    await invoke(page, {
      type: 'marketplace.connect',
      accountId,
      venue: 'csfloat',
      apiKey: csfloatKeyOf(accountId),
    });
  }
  const all = { record: true, values: true, credentials: 2, settings: true, pictures: 2 };
  await expect
    .poll(async () => {
      await invoke(page, { type: 'portfolio.valuation', accountIds });
      return accountIds.map(keptOf);
    })
    .toEqual([all, all]);

  await turnTo('Overview');
  await pressButton(page, 'Remove account…');
  await typeOver(page, '[role=dialog] input', 'Finn');
  await shows(page, '[role=dialog] [type=submit]:disabled');
  await typeOver(page, '[role=dialog] input', 'finn');
  await Promise.all([page.waitForNavigation(), page.keyboard.press('Enter')]);

  await shows(page, '.account-tab ::-p-text(quinn)');
  expect(await page.$('.account-tab ::-p-text(finn)')).toBeNull();
  const none = { record: false, values: false, credentials: 0, settings: false, pictures: 0 };
  expect(accountIds.map(keptOf)).toEqual([all, none]);
  await expect
    .poll(() => invoke(page, { type: 'session.status', accountIds: ['quinn'] }))
    .toMatchObject([{ phase: 'CONNECTED' }]);
});
