import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Worker } from 'node:worker_threads';
import { wallClock } from '#market/clock.ts';
import { MARKET_DB_FILE } from '#market/host.ts';
import { PriceKeeper } from '#market/price-keeper.ts';
import { MarketDataClient } from '#market/source/client.ts';
import { MarketStore } from '#market/store/store.ts';
import { snapshotDocument } from '#sandbox/prices/documents.ts';
import { SimulatedPrices, usualPrices } from '#sandbox/prices/prices.ts';
import { print } from './figures.ts';
import { measure } from './measure.ts';

// How long the shell is held while the maker's hourly price snapshot arrives and is stored, beside
// the barest it could do with it on its own thread: one parse of the text.

const LONGEST_TURN_MS = 25;

/** Sends the document as the maker does, and from a thread of its own, since its time is not ours. */
const MAKER = `
  const { createServer } = require('node:http');
  const { gzipSync } = require('node:zlib');
  const { parentPort, workerData } = require('node:worker_threads');
  const packed = gzipSync(workerData);
  const server = createServer((_, answer) => answer.setHeader('Content-Encoding', 'gzip').end(packed));
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));
`;

const text = JSON.stringify(
  snapshotDocument(new SimulatedPrices(wallClock, usualPrices()), Date.now()),
);
const maker = new Worker(MAKER, { eval: true, workerData: text });
const port = await new Promise((listening) => maker.once('message', listening));

const folder = mkdtempSync(join(tmpdir(), 'kestrova-bench-'));
const store = MarketStore.open(join(folder, MARKET_DB_FILE));
const keeper = new PriceKeeper(store, resolve('dist/price-thread.js'));
const client = new MarketDataClient({
  fetch,
  memberFetch: (_url, options) => fetch(`http://127.0.0.1:${port}`, options),
  userAgent: 'Bench',
  clock: wallClock,
});

async function refresh(): Promise<void> {
  const { parsed } = await client.prices({ bearer: '', etag: null });
  if (parsed.kind !== 'ok') throw new Error('The price snapshot did not arrive.');
  const fetchedAt = wallClock.now().toISOString();
  const fault = await keeper.keep({ document: parsed.value, fetchedAt, etag: null });
  if (fault !== null) throw new Error(fault);
}

// A desk has long asked for other things by then.
await refresh();
const { medianMs, heldMs } = await measure(refresh);
const parse = await measure(() => JSON.parse(text));
print(
  `${store.priceSnapshot('steam')?.count} prices stored in ${medianMs.toFixed(0)} ms; shell held for ${heldMs.toFixed(0)} ms at worst, by one parse for ${parse.heldMs.toFixed(0)} ms`,
  heldMs > LONGEST_TURN_MS && `hold the shell for at most ${LONGEST_TURN_MS} ms`,
);
await maker.terminate();
store.close();
rmSync(folder, { recursive: true });
