import type { ProtocolSession } from './connection.ts';
import type { BrowserProcess } from './process.ts';

/** The page that the browser opened for the desk's window. */
export interface OpenedPage {
  browser: ProtocolSession;
  session: ProtocolSession;
  targetId: string;
}

/**
 * Answers the page that the browser opens at its start, and closes every other: its own keys can
 * still open one, but no page except ours belongs here. Says when ours has gone.
 */
export function onlyPageOf(
  { connection, exited }: BrowserProcess,
  onGone: () => void,
): Promise<OpenedPage | undefined> {
  const { browser } = connection;
  return new Promise((resolve) => {
    let ours: string | undefined;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type } }) => {
      if (type !== 'page') return;
      if (ours) {
        browser.tell('Target.closeTarget', { targetId });
        return;
      }
      ours = sessionId;
      resolve({ browser, session: connection.session(sessionId), targetId });
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === ours) onGone();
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
