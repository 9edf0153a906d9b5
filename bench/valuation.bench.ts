import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import type { Page } from 'puppeteer-core';
import { RecordConnection } from '#engine/db/connection.ts';
import { touch } from '#engine/db/reads/revisions.ts';
import { wallClock } from '#market/clock.ts';
import { MARKET_DB_FILE } from '#market/host.ts';
import { parseCurve } from '#market/source/documents.ts';
import { parsePriceSnapshot } from '#market/source/price-snapshot.ts';
import { MarketStore } from '#market/store/store.ts';
import { openSection } from '#renderer/testing/open-section.ts';
import { invoke } from '#sandbox/desk/open-desk.ts';
import { curveDocument, snapshotDocument } from '#sandbox/prices/documents.ts';
import { SimulatedPrices, usualPrices } from '#sandbox/prices/prices.ts';
import { allWares } from '#sandbox/prices/wares.ts';
import type { PortfolioValuation } from '#shared/answers/valuation.ts';
import { POSITIONS } from './bare-units.ts';
import { print } from './figures.ts';
import { putLargeRecord, withDesk } from './large-desk.ts';
import { measure } from './measure.ts';

// How long the window waits for the value of ten accounts with 200,000 items, and for their first
// page by price, each after one account has changed. Prices and curves are in the store.

const MOST_TIMES = 2;
const LONGEST_TURN_MS = 25;
const accountIds = Array.from({ length: 10 }, (_, index) => `trader${index}`);

function putPrices(folder: string): void {
  const store = MarketStore.open(join(folder, MARKET_DB_FILE));
  const now = wallClock.now();
  const prices = new SimulatedPrices(wallClock, usualPrices());
  const snapshot = parsePriceSnapshot(200, snapshotDocument(prices, now.getTime()));
  if (snapshot.kind === 'ok') store.putPriceSnapshot(snapshot.value, now.toISOString(), null);
  for (const ware of allWares().values()) {
    const curve = parseCurve(200, curveDocument(ware, 'steam', now.getTime()));
    if (curve.kind === 'ok')
      store.putCurve('steam', ware.name, curve.value, now.toISOString(), null);
  }
  store.close();
}

/**
 * The longest that the window's thread, and the shell's, gave nobody else a turn while the command
 * was on its way. The shell's shows in how long a question waits that it answers at once.
 */
function holdsDuring(page: Page, command: { type: string }) {
  return page.evaluate(async (sent) => {
    const ask = async (record: { type: string }) => window.trading?.invoke?.(record);
    let isAnswered = false;
    const longestOf = async (turn: () => Promise<unknown>) => {
      let longestMs = 0;
      while (!isAnswered) {
        const from = performance.now();
        await turn();
        longestMs = Math.max(longestMs, performance.now() - from);
      }
      return longestMs;
    };
    const [windowMs, shellMs] = await Promise.all([
      longestOf(() => new Promise((resolve) => setTimeout(resolve))),
      longestOf(() => ask({ type: 'market.status' })),
      ask(sent).finally(() => {
        isAnswered = true;
      }),
    ]);
    return { windowMs, shellMs };
  }, command);
}

async function printWaits(page: Page, folder: string): Promise<void> {
  await page.waitForSelector('.account-tab');
  // The portfolio page would ask for valuations of its own meanwhile.
  await openSection(page, 'Records');
  const raw = new Sqlite(join(folder, 'trading.sqlite'));
  const record = new RecordConnection(raw, () => new Date().toISOString());
  const oneAccountMoves = () => touch(record, 'trader0', 'item');

  const printWait = async (what: string, command: { type: string }, beside?: [string, number]) => {
    const { medianMs } = await measure(() => invoke(page, command), oneAccountMoves);
    oneAccountMoves();
    const { windowMs, shellMs } = await holdsDuring(page, command);
    const times = beside ? medianMs / beside[1] : 0;
    const told = beside ? `   ${times.toFixed(2)} times ${beside[0]}` : '';
    const holds = `shell held for ${shellMs.toFixed(0)} ms, window for ${windowMs.toFixed(0)} ms`;
    print(
      `${what.padEnd(20)} ${medianMs.toFixed(0).padStart(5)} ms, ${holds}${told}`,
      times > MOST_TIMES && `take at most ${MOST_TIMES} times as long`,
      shellMs > LONGEST_TURN_MS && `hold the shell for at most ${LONGEST_TURN_MS} ms`,
    );
    return medianMs;
  };

  const valuation = { type: 'portfolio.valuation', accountIds };
  let valued: PortfolioValuation['valuation'] = null;
  // The catalogue opens in the background.
  while (!valued?.kinds.priced)
    valued = (await invoke<PortfolioValuation>(page, valuation)).valuation;
  console.log(
    `${valued.units.priced} of ${valued.units.total} units priced, in ${valued.kinds.priced} kinds and wears; ${valued.curves.units} at their floats`,
  );
  const barest = raw.prepare(POSITIONS);
  await printWait('valuation', valuation, [
    'the barest SQL',
    (await measure(() => barest.all())).medianMs,
  ]);

  const firstPage = (sort: string) => ({ type: 'inventory.page', accountIds, sort });
  const byName = await printWait('first page by name', firstPage('name'));
  await printWait('first page by price', firstPage('price'), ['that by name', byName]);
  raw.close();
}

await withDesk(
  'quiet-desk',
  ({ page }, folder) => printWaits(page, folder),
  (folder) => {
    putLargeRecord(folder);
    putPrices(folder);
  },
);
