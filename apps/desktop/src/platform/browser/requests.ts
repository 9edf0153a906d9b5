import type { Protocol } from 'puppeteer-core';
import type { PageSource } from '../platform.ts';
import type { ProtocolSession } from './connection.ts';

/**
 * Lets a page have what its source serves and nothing else, wherever its scripts may reach for.
 * Nothing is answered before the page's process is prepared: the browser runs ahead of it, and the
 * page's first scripts would find no bridge.
 */
export function serveRequests(
  session: ProtocolSession,
  { url, serves }: PageSource,
  prepared: Promise<unknown>,
): void {
  const ownPrefix = new URL('/', url).href;

  async function answer({ requestId, request }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const server = Object.entries(serves).find(([prefix]) => request.url.startsWith(prefix));
    if (!server) {
      if (request.url.startsWith(ownPrefix)) session.tell('Fetch.continueRequest', { requestId });
      // "Aborted" also keeps the document where it is when the request was a way out of it.
      else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    try {
      await prepared;
      const { status, headers, body } = await server[1](request.url);
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body ?? []).toString('base64'),
      });
    } catch (error) {
      console.warn('A request of the window failed:', request.url, error);
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }

  session.on('Fetch.requestPaused', (event) => void answer(event));
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}
