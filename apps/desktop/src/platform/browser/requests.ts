import { STATUS_CODES } from 'node:http';
import type { Protocol } from 'puppeteer-core';
import type { PageResponse, PageSource } from '../platform.ts';
import type { ProtocolSession } from './connection.ts';

/**
 * Lets a page have what its source serves and nothing else, wherever its scripts may reach for.
 * Nothing is answered before the page's process is prepared: the browser runs ahead of it, and the
 * page's first scripts would find no bridge.
 */
export function serveRequests(
  session: ProtocolSession,
  { url: pageUrl, serves }: PageSource,
  prepared: Promise<unknown>,
  isTaken: (paused: Protocol.Fetch.RequestPausedEvent) => boolean,
): void {
  const ownPrefix = new URL('/', pageUrl).href;

  async function answer({ url }: Protocol.Network.Request, requestId: string): Promise<void> {
    await prepared;
    const serve = serverOf(serves, url);
    if (serve) {
      fulfil(session, requestId, await serve(url));
    } else if (url.startsWith(ownPrefix)) {
      session.tell('Fetch.continueRequest', { requestId });
    } else {
      // "Aborted" also keeps the document where it is when the request was a way out of it.
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
  }

  session.on('Fetch.requestPaused', (paused) => {
    if (isTaken(paused)) return;
    const { request, requestId } = paused;
    answer(request, requestId).catch((error) => {
      console.warn('A request of the window failed:', request.url, error);
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    });
  });
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

export function serverOf(serves: PageSource['serves'], url: string) {
  return Object.entries(serves).find(([prefix]) => url.startsWith(prefix))?.[1];
}

export function fulfil(session: ProtocolSession, requestId: string, response: PageResponse): void {
  const { status, headers, body } = response;
  session.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    // Without one the browser turns down a status that it does not know, and the request hangs.
    responsePhrase: STATUS_CODES[status] ?? 'Unknown',
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body ?? []).toString('base64'),
  });
}
