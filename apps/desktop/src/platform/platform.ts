import type { CredentialEncryption } from './credentials.ts';
import type { PrivateWindow, PrivateWindowOptions } from './private-window.ts';

/**
 * What the shell asks of an operating system and a browser. A second launch on the same folder is
 * the platform's matter: it calls the first desk's window forward.
 */
export interface Platform {
  readonly encryption: CredentialEncryption;
  /** A person has asked for something that needs their keyring, and may be asked to open it again. */
  mayAskForKeyring(): void;
  /** Fails with a sentence when no window can be shown. */
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** A second window beside the desk's own. When it closes, the desk stays. */
  openPrivateWindow(options: PrivateWindowOptions): Promise<PrivateWindow>;
  /** Opens a web page in the person's own browser, and fails when none opens. */
  openLink(url: string): Promise<void>;
  /** The last window has closed, or the person or the operating system ends the desk. */
  onQuitRequest(listener: () => void): void;
  /** The computer has slept and runs again. */
  onResume(listener: () => void): void;
  /** Closes all windows in order. */
  close(): Promise<void>;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  colours: WindowColours;
  /** Whether F12 and its like open the developer tools. */
  developerTools: boolean;
}

/** The colours behind a page, which show before it has drawn itself. */
export interface WindowColours {
  /** What the page is told of the operating system's mode: the truth, or a fixed one. */
  scheme: 'system' | 'dark' | 'light';
  /** By the operating system's mode, as #rrggbb. */
  background: { dark: string; light: string };
}

export interface WindowState {
  focused: boolean;
  /** Shown and not minimised. */
  visible: boolean;
}

/**
 * A window with one page. The page stays on its own origin, opens no other window and reaches
 * nothing but what its source serves.
 */
export interface DesktopWindow {
  /** Fails when the page could not be shown. */
  load(page: PageSource): Promise<void>;
  /** Tells the page something; a page that is only loading misses it. */
  send(channel: string, payload: unknown): void;
  /** Takes the place of the foreign page before it. Nothing shows until it is placed. */
  openForeignPage(source: ForeignPageSource): ForeignPage;
  setColours(colours: WindowColours): void;
  onState(listener: (state: WindowState) => void): void;
}

export interface PageSource {
  url: string;
  /** Runs in the page before its own scripts. */
  bridge: string;
  /**
   * Who answers requests, by the beginning of their address. Requests to the page's own origin
   * that nobody here answers go out; any other request is refused.
   */
  serves: Record<string, (url: string) => Promise<PageResponse>>;
  /** Who answers the page's calls, by channel. A failure reaches the page as its sentence. */
  answers: Record<string, (payload: unknown) => Promise<unknown>>;
}

/**
 * Somebody else's page, laid over the window's own. It has its own bridge and storage, opens no
 * window, and does not leave its home.
 */
export interface ForeignPage {
  load(url: string): void;
  /** Shows it there. Neither this nor hiding loads it again. */
  place(bounds: PageBounds): void;
  hide(): void;
  send(channel: string, payload: unknown): void;
  close(): void;
}

export interface ForeignPageSource extends Omit<PageSource, 'url'> {
  /** What the address of each of its documents begins with; ends with a slash. */
  home: string;
  /** Fetches from the origin of its home and follows no redirect. Other requests go out unchanged. */
  fetch(request: PageRequest): Promise<PageResponse>;
  /** The page is blank then. */
  onLoadFailure(url: string, reason: string): void;
}

/** In pixels from the top left corner of the window's page. */
export interface PageBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PageRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: Uint8Array<ArrayBuffer>;
}

export interface PageResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | null;
}
