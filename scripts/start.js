// `npm start`: installs what is missing, builds, and opens the desk.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root, setUp } from './setup.js';

await setUp();
const { buildDesk } = await import('./build.js');
await buildDesk();

const desk = spawn(process.execPath, [join(root, 'dist/main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
});
// A terminal's Ctrl+C reaches the desk as well, which then closes in order; wait for it.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => signal !== 'SIGINT' && desk.kill(signal));
}
desk.on('exit', (code) => process.exit(code ?? 1));
