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
  { url: pageUrl, serves }: PageSource,
  prepared: Promise<unknown>,
): void {
  const ownPrefix = new URL('/', pageUrl).href;

  async function answer({ url }: Protocol.Network.Request, requestId: string): Promise<void> {
    await prepared;
    const [, serve] = Object.entries(serves).find(([prefix]) => url.startsWith(prefix)) ?? [];
    if (serve) {
      const { status, headers, body } = await serve(url);
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body ?? []).toString('base64'),
      });
    } else if (url.startsWith(ownPrefix)) {
      session.tell('Fetch.continueRequest', { requestId });
    } else {
      // "Aborted" also keeps the document where it is when the request was a way out of it.
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
  }

  session.on('Fetch.requestPaused', ({ request, requestId }) => {
    answer(request, requestId).catch((error) => {
      console.warn('A request of the window failed:', request.url, error);
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    });
  });
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}
