import type { Protocol } from 'puppeteer-core';
import type {
  DesktopWindow,
  PageSource,
  WindowColours,
  WindowOptions,
  WindowState,
} from '../platform.ts';
import type { ProtocolSession } from './connection.ts';
import { PageChannel } from './page-channel.ts';
import { serveRequests } from './requests.ts';
import { REPORT, WATCH_SCRIPT, WATCH_WORLD, type WindowReport } from './watch.ts';

/** The page that the browser opened for a window. */
export interface OpenedPage {
  browser: ProtocolSession;
  session: ProtocolSession;
  targetId: string;
}

/** A resize settles before the window is held to its least size, or it would jump under the hand. */
const RESIZE_SETTLES_MS = 300;

export class BrowserWindow implements DesktopWindow {
  readonly #page: OpenedPage;
  readonly #options: WindowOptions;
  #channel: PageChannel | undefined;
  #colours: WindowColours;
  #systemIsDark = true;
  #state: WindowState | undefined;
  #onState: (state: WindowState) => void = () => {};
  #resized: NodeJS.Timeout | undefined;

  constructor(page: OpenedPage, options: WindowOptions) {
    this.#page = page;
    this.#options = options;
    this.#colours = options.colours;
    const { session } = page;
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === REPORT) this.#take(JSON.parse(payload));
    });
    session.tell('Runtime.enable');
    session.tell('Page.enable');
    session.tell('Runtime.addBinding', { name: REPORT, executionContextName: WATCH_WORLD });
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: WATCH_SCRIPT,
      worldName: WATCH_WORLD,
    });
    this.#paint();
  }

  async load(page: PageSource): Promise<void> {
    const { session, targetId } = this.#page;
    serveRequests(session, page);
    this.#channel = new PageChannel(session, targetId, new URL(page.url).origin, page.answers);
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: page.bridge });
    const { errorText } = await session.send('Page.navigate', { url: page.url });
    if (errorText) throw new Error(`The window's page did not load: ${errorText}`);
    // "Back" would lead to the blank page that the window began with.
    session.tell('Page.resetNavigationHistory');
  }

  send(channel: string, payload: unknown): void {
    this.#channel?.send(channel, payload);
  }

  setColours(colours: WindowColours): void {
    this.#colours = colours;
    this.#paint();
  }

  bringForward(): void {
    void this.#setBounds({ windowState: 'normal' });
    this.#page.session.tell('Page.bringToFront');
  }

  onState(listener: (state: WindowState) => void): void {
    this.#onState = listener;
  }

  #take({ focused, visible, systemIsDark, width, height }: WindowReport): void {
    if (this.#systemIsDark !== systemIsDark) {
      this.#systemIsDark = systemIsDark;
      this.#paint();
    }
    if (focused !== this.#state?.focused || visible !== this.#state.visible) {
      this.#state = { focused, visible };
      this.#onState(this.#state);
    }
    clearTimeout(this.#resized);
    const { minWidth, minHeight } = this.#options;
    if (visible && (width < minWidth || height < minHeight)) {
      this.#resized = setTimeout(() => {
        void this.#setBounds({
          width: Math.max(width, minWidth),
          height: Math.max(height, minHeight),
        });
      }, RESIZE_SETTLES_MS);
    }
  }

  async #setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { browser, targetId } = this.#page;
    try {
      const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
      await browser.send('Browser.setWindowBounds', { windowId, bounds });
    } catch {
      // The window has closed meanwhile.
    }
  }

  #paint(): void {
    const { scheme, background } = this.#colours;
    const { session } = this.#page;
    const value = scheme === 'system' ? '' : scheme;
    session.tell('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
    const colour = this.#systemIsDark ? background.dark : background.light;
    const [r = 0, g = 0, b = 0] = Buffer.from(colour.slice(1), 'hex');
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
  }
}
