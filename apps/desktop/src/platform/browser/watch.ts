export const WATCH_WORLD = 'kestrova-watch';
export const REPORT = 'report';

/** What a page's window looks like to the page, as the watch script reports it. */
export interface WindowReport {
  focused: boolean;
  visible: boolean;
  systemIsDark: boolean;
}

/**
 * Runs beside the page, in a world that the page's scripts cannot see, since the debugging protocol
 * does not tell of focus and minimising.
 */
export const WATCH_SCRIPT = `
  const darkMode = matchMedia('(prefers-color-scheme: dark)');
  const tell = () => ${REPORT}(JSON.stringify({
    focused: document.hasFocus(),
    visible: document.visibilityState === 'visible',
    systemIsDark: darkMode.matches,
  }));
  for (const event of ['focus', 'blur', 'resize']) addEventListener(event, tell);
  darkMode.addEventListener('change', tell);
  document.addEventListener('visibilitychange', tell);
  tell();
`;
