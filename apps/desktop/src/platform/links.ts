import { spawn } from 'node:child_process';

/** Opens a page in the person's own browser. Only web pages: a file or a program could do harm. */
export function openLink(link: string): void {
  const { protocol, href } = new URL(link);
  if (protocol !== 'https:' && protocol !== 'http:') {
    throw new Error('Only web pages can be opened in the browser.');
  }
  const [program, ...args] = openerOf(process.platform);
  const opener = spawn(program, [...args, href], { stdio: 'ignore', detached: true });
  opener.on('error', (error) => console.warn('No browser could be opened:', error.message));
  opener.unref();
}

function openerOf(system: NodeJS.Platform): [string, ...string[]] {
  if (system === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler'];
  return [system === 'darwin' ? 'open' : 'xdg-open'];
}
