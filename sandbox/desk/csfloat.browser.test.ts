/*
 * Takes a CSFloat API key from the desk's printed log and uses it to connect, list a skin and
 * deliver it once sold. Requests go to the desk through invoke, while the buyer acts in the
 * sandbox's world through act. At the end the log and the folder are searched for that same key.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { CsfloatPage } from '#shared/answers/csfloat.ts';
import { act } from './door.ts';
import { invoke, openDesk } from './open-desk.ts';
import { signIn } from './sign-in.ts';

const accountId = 'finn';

test('the printed key lists and delivers through the whole desk, and stands in none of its files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kestrova-csfloat-'));
  const desk = await openDesk(folder, resolve('dist/sandbox/sandbox-desk.js'));
  onTestFinished(async () => {
    desk.process.kill('SIGTERM');
    await desk.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const ask = <Answer>(type: string, fields: object) =>
    invoke<Answer>(desk.page, { type, accountId, ...fields });
  const book = async (book: string) => (await ask<CsfloatPage>('csfloat.page', { book })).rows;
  await signIn(desk.page, accountId);
  // The dot does not cross a line break, so the key is read from the line right after the one with
  // finn's password. The full stop that ends the sentence stays outside the group.
  const apiKey = /finn-password.*\n.*API key is (\S+)\./.exec(desk.log())?.[1] ?? '';
  expect(await ask('marketplace.connect', { venue: 'csfloat', apiKey })).toMatchObject({
    kind: 'connected',
  });

  const skin = async () =>
    (await book('inventory')).find(({ tradable, name }) => tradable && name.endsWith('Tested)'));
  await expect.poll(skin).toBeDefined();
  const members = [{ accountId, localId: (await skin())?.localId, priceCents: 1250 }];
  await invoke(desk.page, { type: 'csfloat.list', commandId: randomUUID(), members });
  // The listings are read once and without polling below, so the operation has to be done first.
  await expect.poll(() => book('operations')).toMatchObject([{ state: 'DONE' }]);

  const [listing] = await book('listings');
  const sale = await act(folder, 'csfloatBuyerBuys', accountId, listing?.id ?? '');
  // The sale happened in the world alone; the refresh lets the desk learn of the trade it is to
  // deliver.
  await ask('csfloat.refresh', { eligibility: false });
  const commandId = randomUUID();
  // Accept, and send. CSFloat hears of the offer without another press.
  for (let press = 0; press < 2; press += 1)
    await ask('csfloat.deliver', { commandId, tradeId: sale.id });
  await expect
    .poll(async () => (await act(folder, 'csfloat', accountId)).trades)
    .toMatchObject([{ state: 'pending', steam_offer: { id: expect.any(String) } }]);

  // Two parts mean one occurrence, the printed line the key was read from. A second mention would
  // give three.
  expect(desk.log().split(apiKey)).toHaveLength(2);
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  const holding = files.filter(({ name }) => readFileSync(join(folder, name)).includes(apiKey));
  // CSFloat itself knows the key.
  expect(holding.map(({ name }) => name)).toEqual(['sandbox-world.json']);
});
