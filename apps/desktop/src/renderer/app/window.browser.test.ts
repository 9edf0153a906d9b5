import { expect, test } from 'vitest';
import { deskOf } from '../testing/fixtures.ts';
import { setStage } from '../testing/stage.ts';
import { StandIn } from '../testing/stand-in.ts';

const stage = setStage();

test('a desk without accounts reads "Ready" once the engine has answered', async () => {
  const page = await stage.openWindow(new StandIn(deskOf([])));
  await page.waitForSelector('::-p-text(Welcome to Kestrova)');
  const status = await page.$eval('.status-line', (line) => line.textContent);
  expect(status).toBe('Ready');
});
