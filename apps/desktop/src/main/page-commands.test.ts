import { expect, test } from 'vitest';
import { answerHostPage, answerWindow } from './page-commands.ts';
import type { RouteCommand } from './router/router.ts';

const route: RouteCommand = async ({ type }) => `answered ${type}`;

test('the window may send every command, and nothing beside its fields', async () => {
  const answer = answerWindow(route);
  expect(await answer({ type: 'settings.read' })).toBe('answered settings.read');
  await expect(answer({ type: 'settings.read', also: 1 })).rejects.toThrow('also');
});

test('only a hosted page is sent the single positions of a valuation', async () => {
  const valued: RouteCommand = async () => ({
    base: 'USD',
    valuation: { fx: null, positions: [] },
  });
  const command = { type: 'portfolio.valuation', accountIds: ['ada'] };
  expect(await answerWindow(valued)(command)).toEqual({ base: 'USD', valuation: { fx: null } });
  expect(await answerHostPage(valued)(command)).toHaveProperty('valuation.positions');
});

test.each([
  [{ type: 'accounts.list' }, true],
  [{ type: 'market.fx' }, true],
  [{ type: 'catalogue.status' }, true],
  [{ type: 'settings.read' }, false],
  [{ type: 'engine.disconnect' }, false],
])("a remote host's page sends %j: %s", async (command, allowed) => {
  const answered = answerHostPage(route)(command);
  if (allowed) expect(await answered).toBe(`answered ${command.type}`);
  else await expect(answered).rejects.toThrow(`A host page may not send ${command.type}.`);
});
