import type { Protocol } from 'puppeteer-core';
import { errorText } from '#shared/errors.ts';
import { POST_TO_SHELL } from '#shared/page-port.ts';
import type { ForeignPage, ForeignPageSource, PageBounds, PageResponse } from '../platform.ts';
import type { ProtocolSession } from './connection.ts';
import { withoutBrowserControls } from './controls.ts';
import { ForeignSite } from './foreign-site.ts';
import { PageChannel } from './page-channel.ts';
import { fulfil, serverOf } from './requests.ts';

type PausedRequest = Protocol.Fetch.RequestPausedEvent;

/**
 * Outside the window's component tree, which would unload it by moving it. It opens no windows, and
 * the keyboard comes to it by a click or by Tab alone: it could read what is typed for the desk. For
 * the same reason it opens no dialogs, which would lie over the desk even while it is hidden, and it
 * leaves no files on this computer.
 */
const MAKE_FRAME = `(() => {
  const frame = document.createElement('iframe');
  frame.className = 'foreign-page';
  frame.title = 'Hosted page';
  frame.sandbox = 'allow-scripts allow-same-origin allow-forms';
  frame.referrerPolicy = 'no-referrer';
  frame.allow = "clipboard-write; focus-without-user-activation 'none'";
  frame.style.cssText = 'position: fixed; border: 0; background: Canvas; visibility: hidden';
  return document.body.appendChild(frame);
})()`;
const LOAD = 'function (url) { this.contentWindow.location.replace(url); }';
const STYLE = 'function (style) { Object.assign(this.style, style); }';
const REMOVE = 'function () { this.remove(); }';

const BLANK: PageResponse = { status: 200, headers: { 'content-type': 'text/html' }, body: null };

/** A foreign page as a frame in the window's document, with a process and a session of its own. */
class ForeignFrame implements ForeignPage {
  readonly #window: ProtocolSession;
  readonly #source: ForeignPageSource;
  readonly #developerTools: boolean;
  readonly #site: ForeignSite;
  /** None before it is first shown, and after the window's document has gone with it. */
  #frame: { id: string; objectId: string } | undefined;
  #channel: PageChannel | undefined;
  #url: string | undefined;
  #closed = false;
  #lastStep: Promise<unknown> = Promise.resolve();

  constructor(window: ProtocolSession, source: ForeignPageSource, developerTools: boolean) {
    this.#window = window;
    this.#source = source;
    this.#developerTools = developerTools;
    this.#site = new ForeignSite(source.home);
  }

  load(url: string): void {
    this.#inOrder(() => {
      this.#url = this.#site.framed(url);
      this.#call(LOAD, this.#url);
    });
  }

  place({ x, y, width, height }: PageBounds): void {
    this.#inOrder(async () => {
      if (!this.#frame) await this.#makeFrame();
      const size = { width: `${width}px`, height: `${height}px` };
      this.#call(STYLE, { left: `${x}px`, top: `${y}px`, ...size, visibility: 'visible' });
    });
  }

  hide(): void {
    this.#inOrder(() => this.#call(STYLE, { visibility: 'hidden' }));
  }

  send(channel: string, payload: unknown): void {
    this.#channel?.send(channel, payload);
  }

  close(): void {
    this.#closed = true;
    this.#inOrder(() => this.#call(REMOVE));
  }

  /** The window's document was replaced. The page comes back when it is placed again. */
  loseFrame(): void {
    this.#frame = undefined;
    this.#channel = undefined;
  }

  isFrame(frameId: string): boolean {
    return frameId === this.#frame?.id;
  }

  /** Prepares the frame's process, which waits for this before it runs anything. */
  adopt(session: ProtocolSession, frameId: string): void {
    const { bridge, answers } = this.#source;
    this.#channel = new PageChannel(session, frameId, this.#site.origin, answers);
    session.on('Fetch.requestPaused', (paused) => this.answer(session, paused));
    session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    session.tell('Runtime.enable');
    session.tell('Page.enable');
    // Nobody here answers one, so none opens.
    session.tell('Page.setInterceptFileChooserDialog', { enabled: true });
    session.tell('Runtime.addBinding', { name: POST_TO_SHELL });
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: bridge });
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: withoutBrowserControls(this.#developerTools) + this.#site.stayAtHome,
      worldName: 'kestrova-guard',
    });
  }

  /** The frame's first request comes through the window's session, all others through its own. */
  answer(session: ProtocolSession, paused: PausedRequest): void {
    const { requestId, request, frameId, resourceType } = paused;
    const isPage = resourceType === 'Document' && this.isFrame(frameId);
    this.#respond(request, isPage).then(
      (response) => {
        if (response === 'unchanged') session.tell('Fetch.continueRequest', { requestId });
        else if (response !== 'refused') fulfil(session, requestId, response);
        else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      },
      (error) => {
        if (!isPage) return session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
        this.#source.onLoadFailure(this.#site.real(request.url), errorText(error));
        fulfil(session, requestId, BLANK);
      },
    );
  }

  async #respond(
    { url, method, headers, postDataEntries }: Protocol.Network.Request,
    isPage: boolean,
  ): Promise<PageResponse | 'unchanged' | 'refused'> {
    const site = this.#site;
    if (this.#closed || (isPage && !site.isHome(url))) return 'refused';
    const serve = serverOf(this.#source.serves, url);
    if (serve) return serve(url);
    if (!site.owns(url)) return 'unchanged';
    const sent = postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'));
    const fetched = await this.#source.fetch({
      url: site.real(url),
      method,
      headers: site.realHeaders(headers),
      body: sent && Buffer.concat(sent),
    });
    const response = site.framedResponse(url, fetched);
    const { location } = response.headers;
    return isPage && location && !site.isHome(location) ? 'refused' : response;
  }

  async #makeFrame(): Promise<void> {
    const { result } = await this.#window.send('Runtime.evaluate', { expression: MAKE_FRAME });
    const { objectId = '' } = result;
    const { node } = await this.#window.send('DOM.describeNode', { objectId });
    this.#frame = { id: node.frameId ?? '', objectId };
    if (this.#url) this.#call(LOAD, this.#url);
  }

  #call(functionDeclaration: string, value?: unknown): void {
    if (!this.#frame) return;
    const { objectId } = this.#frame;
    this.#window.tell('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      arguments: [{ value }],
    });
  }

  /** A step fails only when the window's document has gone, and the frame with it. */
  #inOrder(step: () => unknown): void {
    this.#lastStep = this.#lastStep.then(step).catch(() => {});
  }
}

/** Hands what the window's session hears of its one foreign page on to that page. */
export class ForeignPages {
  readonly #window: ProtocolSession;
  readonly #developerTools: boolean;
  #page: ForeignFrame | undefined;

  constructor(window: ProtocolSession, developerTools: boolean) {
    this.#window = window;
    this.#developerTools = developerTools;
    window.on('Runtime.executionContextsCleared', () => this.#page?.loseFrame());
    window.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
      const session = window.attached(sessionId);
      if (this.#page?.isFrame(targetId)) this.#page.adopt(session, targetId);
      session.tell('Runtime.runIfWaitingForDebugger');
    });
  }

  open(source: ForeignPageSource): ForeignPage {
    this.#page?.close();
    this.#window.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
    this.#page = new ForeignFrame(this.#window, source, this.#developerTools);
    return this.#page;
  }

  /** Whether the request was the foreign page's. No other frame of the window reaches its site. */
  takes(paused: PausedRequest): boolean {
    if (!this.#page?.isFrame(paused.frameId)) return false;
    this.#page.answer(this.#window, paused);
    return true;
  }
}
