import { readFileSync } from 'node:fs';
import type {
  DesktopWindow,
  ForeignPage,
  ForeignPageSource,
  PageBounds,
} from '#platform/platform.ts';
import type { HostPage } from '#shared/answers/engine-host.ts';
import { CHANGE_CHANNEL, type ChangeNotification } from '#shared/notices.ts';
import { hostCommandValue } from './host-answers.ts';
import type { RemoteEngineHost } from './remote-host.ts';

type Answer = (record: unknown) => Promise<unknown>;

interface HostPagesOptions {
  /** None with a local engine. */
  host(): RemoteEngineHost | undefined;
  window: Promise<Pick<DesktopWindow, 'openForeignPage'>>;
  /** The file of the script that gives a hosted page its `trading` object. */
  bridgeFile: string;
  serves: ForeignPageSource['serves'];
  /** Answers a hosted page's commands to the desk. */
  answer: Answer;
}

/** The pages of the connected engine host, of which one at a time lies over the window. */
export class HostPagesView {
  readonly #options: HostPagesOptions;
  #listed: HostPage[] | undefined;
  #view: ForeignPage | undefined;
  #shown: HostPage | undefined;
  /** Counts the window's wishes, since one that waits for the list may be overtaken by the next. */
  #turn = 0;

  constructor(options: HostPagesOptions) {
    this.#options = options;
  }

  async pages(): Promise<HostPage[]> {
    const host = this.#options.host();
    this.#listed = undefined;
    const pages = (await host?.pages()) ?? [];
    if (this.#options.host() === host) this.#listed = pages;
    return pages;
  }

  /** The page that is shown already is only moved. */
  async show(id: string, bounds: PageBounds): Promise<void> {
    this.#turn += 1;
    const turn = this.#turn;
    const host = this.#options.host();
    if (!host) throw new Error('No engine host is connected.');
    const page = (this.#listed ?? (await this.pages())).find((listed) => listed.id === id);
    const window = await this.#options.window;
    if (turn !== this.#turn) return;
    if (!page) {
      this.hide();
      throw new Error('The engine host no longer serves that page.');
    }
    this.#view ??= this.#open(window, host);
    if (page.id !== this.#shown?.id || page.path !== this.#shown.path) {
      this.#shown = page;
      this.#view.load(host.url + page.path);
    }
    this.#view.place({
      x: Math.round(bounds.x),
      y: Math.round(bounds.y),
      width: Math.round(bounds.width),
      height: Math.round(bounds.height),
    });
  }

  hide(): void {
    this.#turn += 1;
    this.#view?.hide();
  }

  /** From this moment nothing that the page sends is carried out. */
  close(): void {
    this.#turn += 1;
    this.#view?.close();
    this.#view = undefined;
    this.#shown = undefined;
    this.#listed = undefined;
  }

  notify(notice: ChangeNotification): void {
    this.#view?.send(CHANGE_CHANNEL, notice);
  }

  #open(window: Pick<DesktopWindow, 'openForeignPage'>, host: RemoteEngineHost): ForeignPage {
    const { bridgeFile, serves, answer } = this.#options;
    const whileOpen = (carryOut: Answer) => async (record: unknown) => {
      if (this.#view !== view) throw new Error('Not a host page.');
      return carryOut(record);
    };
    const view: ForeignPage = window.openForeignPage({
      home: `${host.url}/`,
      bridge: readFileSync(bridgeFile, 'utf8'),
      serves,
      fetch: (request) => host.fetchForPage(request),
      answers: {
        'host-page:command': whileOpen(answer),
        'host-page:host': whileOpen((record) => routeHostCommand(host, record)),
      },
      onLoadFailure: (url, reason) => {
        console.warn(`host page: ${url} failed to load (${reason})`);
        // It stays blank until it is asked for again.
        if (this.#view === view) this.#shown = undefined;
      },
    });
    return view;
  }
}

/** What the record means is between the page and its host. */
async function routeHostCommand(host: RemoteEngineHost, record: unknown): Promise<unknown> {
  return hostCommandValue(await host.hostRequest('POST', '/host/command', record));
}
