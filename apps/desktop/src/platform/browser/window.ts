import type { Protocol } from 'puppeteer-core';
import { POST_TO_SHELL } from '#shared/page-port.ts';
import type {
  DesktopWindow,
  ForeignPage,
  ForeignPageSource,
  PageSource,
  WindowColours,
  WindowOptions,
  WindowState,
} from '../platform.ts';
import { withoutBrowserControls } from './controls.ts';
import { ForeignPages } from './foreign-page.ts';
import type { OpenedPage } from './only-page.ts';
import { PageChannel } from './page-channel.ts';
import { serveRequests } from './requests.ts';
import { REPORT, WATCH_SCRIPT, WATCH_WORLD, type WindowReport } from './watch.ts';

/** A resize settles before the window is held to its least size, or it would fight the hand that drags. */
const RESIZE_SETTLES_MS = 300;

export class BrowserWindow implements DesktopWindow {
  readonly #page: OpenedPage;
  readonly #options: WindowOptions;
  readonly #foreignPages: ForeignPages;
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
    this.#foreignPages = new ForeignPages(session, options.developerTools);
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === REPORT) this.#take(JSON.parse(payload));
    });
    // "Back" would lead to the blank page that the window began with.
    session.on('Page.loadEventFired', () => session.tell('Page.resetNavigationHistory'));
    this.#paint();
  }

  async load(page: PageSource): Promise<void> {
    const { session, targetId } = this.#page;
    this.#channel = new PageChannel(session, targetId, new URL(page.url).origin, page.answers);
    const prepared = Promise.all([
      session.send('Runtime.enable'),
      session.send('Page.enable'),
      session.send('Runtime.addBinding', { name: POST_TO_SHELL }),
      session.send('Runtime.addBinding', { name: REPORT, executionContextName: WATCH_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: page.bridge }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: withoutBrowserControls(this.#options.developerTools) + WATCH_SCRIPT,
        worldName: WATCH_WORLD,
      }),
    ]);
    // A browser that closes now fails the navigation below as well.
    prepared.catch(() => {});
    serveRequests(session, page, prepared, (paused) => this.#foreignPages.takes(paused));
    const { errorText } = await session.send('Page.navigate', { url: page.url });
    if (errorText) throw new Error(`The window's page did not load: ${errorText}`);
    session.on('Page.frameNavigated', ({ frame }) => {
      if (isAstray(frame, page.url)) session.tell('Page.navigate', { url: page.url });
    });
  }

  send(channel: string, payload: unknown): void {
    this.#channel?.send(channel, payload);
  }

  openForeignPage(source: ForeignPageSource): ForeignPage {
    return this.#foreignPages.open(source);
  }

  setColours(colours: WindowColours): void {
    this.#colours = colours;
    this.#paint();
  }

  bringForward(): void {
    void this.#changeBounds(({ windowState }) =>
      windowState === 'minimized' ? { windowState: 'normal' } : undefined,
    );
    this.#page.session.tell('Page.bringToFront');
  }

  onState(listener: (state: WindowState) => void): void {
    this.#onState = listener;
  }

  #take({ focused, visible, systemIsDark }: WindowReport): void {
    if (this.#systemIsDark !== systemIsDark) {
      this.#systemIsDark = systemIsDark;
      this.#paint();
    }
    if (focused !== this.#state?.focused || visible !== this.#state.visible) {
      this.#state = { focused, visible };
      this.#onState(this.#state);
    }
    clearTimeout(this.#resized);
    this.#resized = setTimeout(() => void this.#holdLeastSize(), RESIZE_SETTLES_MS);
  }

  /** Browsers know no least size, so a window made too small grows back. */
  async #holdLeastSize(): Promise<void> {
    const { minWidth, minHeight } = this.#options;
    await this.#changeBounds(({ windowState, width = minWidth, height = minHeight }) => {
      if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return undefined;
      return { width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    });
  }

  async #changeBounds(
    change: (present: Protocol.Browser.Bounds) => Protocol.Browser.Bounds | undefined,
  ): Promise<void> {
    const { browser, targetId } = this.#page;
    try {
      const window = await browser.send('Browser.getWindowForTarget', { targetId });
      const bounds = change(window.bounds);
      if (!bounds) return;
      await browser.send('Browser.setWindowBounds', { windowId: window.windowId, bounds });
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

/**
 * Whether the window shows anything but its page: an empty one and one that a script has made ask
 * for nothing that could be refused. A page that is merely out of reach waits for its reload.
 */
function isAstray({ parentId, url, unreachableUrl }: Protocol.Page.Frame, home: string): boolean {
  return parentId === undefined && !(unreachableUrl ?? url).startsWith(home);
}
