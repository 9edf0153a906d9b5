import type { Protocol } from 'puppeteer-core';
import type { PrivateWindow, PrivateWindowOptions } from '../private-window.ts';
import type { ProtocolSession } from './connection.ts';
import type { OpenedPage } from './only-page.ts';
import { fulfil } from './requests.ts';

/** Answers requests in the network's place, and follows no redirect. */
export type PlayedNetwork = (url: string, request: RequestInit) => Promise<Response>;

type Paused = Protocol.Fetch.RequestPausedEvent;

/** Leaves a document all that a site needs, but no pop-up and no download. */
const NO_OTHER_WINDOW = {
  name: 'content-security-policy',
  value: 'sandbox allow-scripts allow-forms allow-same-origin allow-modals allow-top-navigation',
};

/** Some ways out ask the network for nothing: a page made by a script, another program's link. */
const STAY_ON_THE_WEB = `
  if (window === top) navigation.addEventListener('navigate', (event) => {
    if (!/^https?:/.test(event.destination.url)) event.preventDefault();
  });
`;

/** Opens the window in a browser context of its own, which keeps nothing on the disk. */
export async function openPrivateWindow(
  { browser, nextPageOf }: OpenedPage,
  { url, title, width, height, cookies, ...rules }: PrivateWindowOptions,
  network?: PlayedNetwork,
): Promise<PrivateWindow> {
  const { browserContextId } = await browser.send('Target.createBrowserContext');
  const close = async () => {
    await browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
  };
  try {
    await browser.send('Storage.setCookies', {
      browserContextId,
      cookies: cookies.map((cookie) => ({ ...cookie, secure: true, sameSite: 'None' })),
    });
    const blank = { url: 'about:blank', browserContextId, newWindow: true, width, height };
    const [{ session, targetId, gone }] = await Promise.all([
      nextPageOf(browserContextId),
      browser.send('Target.createTarget', blank),
    ]);
    session.on('Fetch.requestPaused', (paused) => {
      pass(session, paused, paused.frameId === targetId, rules, network).catch(() => {
        session.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' });
      });
    });
    const failed = load(session, url, title).then(
      () => gone,
      () => {},
    );
    return { ended: Promise.race([gone, failed]), close };
  } catch (error) {
    await close();
    throw error;
  }
}

async function load(session: ProtocolSession, url: string, title: string): Promise<void> {
  await Promise.all([
    session.send('Fetch.enable', {
      patterns: [{ requestStage: 'Request' }, { requestStage: 'Response' }],
    }),
    session.send('Page.enable'),
    // A browser names a window after its page.
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `addEventListener('DOMContentLoaded', () => { document.title = ${JSON.stringify(title)}; });`,
      worldName: 'title',
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: STAY_ON_THE_WEB,
      worldName: 'kestrova-guard',
    }),
  ]);
  // Answered once the redirects have been followed, so none of them is taken for a failure.
  const { errorText } = await session.send('Page.navigate', { url });
  if (errorText) throw new Error(errorText);
}

type Rules = Pick<PrivateWindowOptions, 'mayVisit' | 'onPost' | 'onPostAnswered'>;

/** Each request comes by here on its way out, and again with its answer. */
async function pass(
  session: ProtocolSession,
  paused: Paused,
  isTopFrame: boolean,
  rules: Rules,
  network: PlayedNetwork | undefined,
): Promise<void> {
  const { requestId, request, responseStatusCode, responseErrorReason } = paused;
  const { url, method, headers } = request;
  const isDocument = paused.resourceType === 'Document';
  const added = isDocument ? [NO_OTHER_WINDOW] : [];
  const answered = () => method === 'POST' && rules.onPostAnswered(url);

  if (responseErrorReason !== undefined)
    return session.tell('Fetch.continueRequest', { requestId });
  if (responseStatusCode !== undefined) {
    answered();
    const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
    if (!isDocument || isRedirect) return session.tell('Fetch.continueRequest', { requestId });
    // The browser has read the policy of an answer by now, and reads it again only of a new one.
    const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
    return session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: responseStatusCode,
      responsePhrase: paused.responseStatusText || 'Unknown',
      responseHeaders: [...(paused.responseHeaders ?? []), ...added],
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    });
  }
  if (isDocument && isTopFrame && !rules.mayVisit(url)) {
    // "Aborted" keeps the page that is shown.
    return session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }
  const parts = request.postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'));
  const body = parts && Buffer.concat(parts).toString();
  if (method === 'POST' && body !== undefined) rules.onPost(url, body);
  if (!network) return session.tell('Fetch.continueRequest', { requestId });

  const response = await network(url, { method, headers, body });
  answered();
  fulfil(session, requestId, {
    status: response.status,
    headers: Object.fromEntries([...response.headers, ...added.map(Object.values)]),
    body: new Uint8Array(await response.arrayBuffer()),
  });
}
