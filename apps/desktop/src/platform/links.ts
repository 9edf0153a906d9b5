import { spawn } from 'node:child_process';

/** An opener that has not given up by then has become the browser, and runs as long as that. */
const OPENED_AFTER_MS = 2000;

/** Opens a page in the person's own browser. Only web pages: a file or a program could do harm. */
export async function openLink(link: string): Promise<void> {
  const { protocol, href } = new URL(link);
  if (protocol !== 'https:' && protocol !== 'http:') {
    throw new Error('Only web pages can be opened in the browser.');
  }
  const [program, ...args] = openerOf(process.platform);
  const opener = spawn(program, [...args, href], { stdio: 'ignore', detached: true });
  opener.unref();
  const isOpen = await new Promise<boolean>((tell) => {
    opener.on('error', () => tell(false)).on('exit', (code) => tell(code === 0));
    setTimeout(tell, OPENED_AFTER_MS, true).unref();
  });
  if (!isOpen)
    throw new Error('No browser could be opened. Choose a default browser for this computer.');
}

function openerOf(system: NodeJS.Platform): [string, ...string[]] {
  if (system === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler'];
  return [system === 'darwin' ? 'open' : 'xdg-open'];
}
