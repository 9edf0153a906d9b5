/**
 * With the command key: open a file, print the page, load it anew, save it, show its source. Loaded anew, it
 * would have lost all prices that are typed in it.
 */
const DOCUMENT_KEYS = 'OPRSU';
/** With Shift, or on a Mac with Option, as well. */
const DEVELOPER_KEYS = 'CIJ';

/**
 * Runs beside the page and takes away what a browser offers for a web page and makes no sense for
 * the desk: a menu that would cast or translate it, keys that save it or load it anew, a dropped file in its place.
 * Text fields and selected text keep their menu, since passwords and keys are pasted through it.
 */
export function withoutBrowserControls(developerTools: boolean): string {
  const isMac = process.platform === 'darwin';
  return `
    const refuse = (type, isBrowsers) => addEventListener(type, (event) => {
      if (isBrowsers(event)) event.preventDefault();
    });
    refuse('dragover', () => true);
    refuse('drop', () => true);
    refuse('contextmenu', ({ target }) =>
      !target.matches?.(':read-write') && String(getSelection()) === '');
    refuse('keydown', ({ key, keyCode, ctrlKey, metaKey, shiftKey, altKey }) => {
      // Ctrl with Alt is AltGr, which types letters.
      const command = ${isMac ? 'metaKey' : 'ctrlKey && !altKey'};
      // The browser goes by this number too, which stays Latin on a keyboard that is not.
      const letter = String.fromCharCode(keyCode);
      if (key === 'F5' || (command && '${DOCUMENT_KEYS}'.includes(letter))) return true;
      const asksForTools = command && (shiftKey || altKey) && '${DEVELOPER_KEYS}'.includes(letter);
      return ${!developerTools} && (key === 'F12' || asksForTools);
    });
  `;
}
