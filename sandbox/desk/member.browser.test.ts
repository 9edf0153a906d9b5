/*
 * Follows one member from the first prompt through sign-in, a restart on the same folder and the
 * end of the session. Along the way it gathers the desk's status answers and console output in
 * `told`, and at the end searches them for the secrets of the sign-in. The files on disk are
 * searched between the two runs, while no desk is open.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { pressButton, typeOver } from '#renderer/testing/stage.ts';
import { act } from './door.ts';
import { invoke, openDesk, shows } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const PROGRAM = resolve('dist/sandbox/sandbox-desk.js');
const HANDED_OUT = /member-(access|refresh|code)-[0-9a-f]{32}/;
/** A verifier is 32 random bytes, and nothing else that the desk tells is written so. */
const VERIFIER = /(?<![\w-])[\w-]{43}(?![\w-])/;

/**
 * Opens a read-only connection of its own for each count and closes it again, as the desk has the
 * same database in use.
 */
function snapshotRows(folder: string): unknown {
  const store = new Database(join(folder, 'market.sqlite'), { readonly: true });
  const count = store.prepare('SELECT COUNT(*) FROM price_snapshot').pluck().get();
  store.close();
  return count;
}

/**
 * In latin1 each byte becomes one character, so the pattern also finds text within binary files.
 * `secret` must not have the `g` flag, or `test` would carry its position from one file to the
 * next.
 */
function filesWith(folder: string, secret: RegExp): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => secret.test(readFileSync(file, 'latin1')));
}

test('the member signs in once, gets prices and curves, and stays until the website ends it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-member-'));
  let desk = await openDesk(folder, PROGRAM, { prompt: true });
  // `desk` is read when the clean-up runs, so this ends the second desk once it has replaced the
  // first.
  onTestFinished(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const told: string[] = [];
  const listen = async () =>
    told.push(JSON.stringify(await invoke(desk.page, { type: 'kestrova.status' })));

  await shows(desk.page, '.member-prompt');
  expect(snapshotRows(folder)).toBe(0);
  await pressButton(desk.page, 'Sign in with Kestrova');
  // Asked right after the press, when the sign-in may still be under way, and again once it is
  // done.
  await listen();
  await desk.page.waitForSelector('.member-prompt', { hidden: true });
  await shows(desk.page, '.member[title="Signed in to Kestrova as Cora"]');
  await listen();
  await expect.poll(() => snapshotRows(folder)).toBeGreaterThan(0);

  await signIn(desk.page, 'finn');
  await pressButton(desk.page, 'Items');
  await typeOver(desk.page, '[role=combobox][aria-label="Find an item"]', 'ak redline');
  await desk.page.keyboard.press('Enter');
  await desk.page.waitForSelector('.curve-chart .trace[d^="M"]');

  expect(await desk.close()).toBe(0);
  // The first log has to be taken here, before `desk` is given the second run.
  told.push(desk.log());
  expect(filesWith(folder, HANDED_OUT)).toEqual([]);
  desk = await openDesk(folder, PROGRAM, { prompt: true });
  await pressButton(desk.page, 'Signed in to Kestrova as Cora');

  await act(folder, 'endMemberSessions');
  const isTold = shows(desk.page, '.settings-page ::-p-text(Your sign-in ended)');
  // The desk may hear of it by itself, at its start, and then there is nothing left to check.
  await Promise.race([pressButton(desk.page, 'Check now'), isTold]);
  // The press may win the race, so the notice itself is still awaited.
  await isTold;
  await shows(desk.page, '.settings-page ::-p-text(Cora was signed out by Kestrova)');
  expect(await desk.page.$('.member-prompt')).toBeNull();
  await listen();
  told.push(desk.log());
  for (const secret of [HANDED_OUT, VERIFIER]) expect(told.join('\n')).not.toMatch(secret);
});
