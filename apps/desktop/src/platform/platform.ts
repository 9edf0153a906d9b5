import type { CredentialEncryption } from './credentials.ts';

/**
 * What the shell asks of an operating system and a browser. A second launch on the same folder is
 * the platform's matter: it calls the first desk's window forward.
 */
export interface Platform {
  readonly encryption: CredentialEncryption;
  /** Fails with a sentence when no window can be shown. */
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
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

export interface PageResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | null;
}
