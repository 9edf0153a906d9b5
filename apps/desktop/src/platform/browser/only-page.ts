import type { ProtocolSession } from './connection.ts';
import type { BrowserProcess } from './process.ts';

/** The page that the browser opened for the desk's window. */
export interface OpenedPage {
  browser: ProtocolSession;
  session: ProtocolSession;
  targetId: string;
  /** Lets one more page stay: the next to open in that browser context. */
  nextPageOf(browserContextId: string): Promise<OtherPage>;
}

interface OtherPage {
  session: ProtocolSession;
  targetId: string;
  gone: Promise<void>;
}

/**
 * Answers the page that the browser opens at its start, and closes every other that nobody asked
 * for: its own keys can still open one. Says when ours has gone, and what the others were to show.
 */
export function onlyPageOf(
  { connection, exited }: BrowserProcess,
  onGone: () => void,
  onStray: (url: string) => void,
): Promise<OpenedPage | undefined> {
  const { browser } = connection;
  const awaited = new Map<string, (page: OtherPage) => void>();
  const nextPageOf = (browserContextId: string) =>
    new Promise<OtherPage>((opened) => awaited.set(browserContextId, opened));
  /** Whom to tell that another page has gone, by its session. */
  const others = new Map<string, () => void>();
  return new Promise((resolve) => {
    let ours: string | undefined;
    let oursIn = '';
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, type, browserContextId = '' } = targetInfo;
      if (type !== 'page') return;
      const opened = awaited.get(browserContextId);
      if (opened) {
        awaited.delete(browserContextId);
        const closed = new Promise<void>((tell) => others.set(sessionId, tell));
        const gone = Promise.race([closed, exited]);
        opened({ session: connection.session(sessionId), targetId, gone });
        return;
      }
      if (ours) {
        browser.tell('Target.closeTarget', { targetId });
        // A private window has a context of its own, and what it was to show is to stay private.
        if (browserContextId === oursIn) onStray(targetInfo.url);
        return;
      }
      ours = sessionId;
      oursIn = browserContextId;
      resolve({ browser, session: connection.session(sessionId), targetId, nextPageOf });
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === ours) onGone();
      others.get(sessionId)?.();
      others.delete(sessionId);
    });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
    });
    void exited.then(() => {
      if (ours) onGone();
      resolve(undefined);
    });
  });
}
