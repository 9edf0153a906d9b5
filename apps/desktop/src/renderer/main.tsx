import { createRoot } from 'react-dom/client';
import { App } from './app/app.tsx';
import { startAppearance } from './lib/appearance/store.ts';

// `npm run window` opens the page in an ordinary browser, where no shell answers.
if (import.meta.env.DEV && !window.trading) await import('./testing/window.ts');

const root = document.getElementById('root');
if (!root) throw new Error('Renderer root element is missing');

await startAppearance();
createRoot(root).render(<App />);
