import { createRoot } from 'react-dom/client';
import { App } from './app/app.tsx';
import { Desk } from './app/desk.ts';
import { LastResort } from './app/last-resort.tsx';
import { ViewBoundary } from './kit/view-boundary.tsx';
import { startAppearance } from './lib/appearance/store.ts';
import { startCurrency } from './lib/money/currency.ts';
import { startSlowMotion } from './lib/time/slow-motion.ts';
import { startTime } from './lib/time/zone.ts';
import { startStaged } from './markets/workspace/staged.ts';

// `npm run window` opens the page in an ordinary browser, where no shell answers.
if (import.meta.env.DEV && !window.trading) await import('./testing/window.ts');

const root = document.getElementById('root');
if (!root) throw new Error('Renderer root element is missing');

// Nothing is drawn before its theme, its currency, its time zone and what is staged are known.
const drawable = Promise.all([startAppearance(), startCurrency(), startTime(), startStaged()]);
// Asks for the accounts meanwhile, so that the first drawing mostly has them.
const desk = new Desk();
desk.start();
await drawable;
startSlowMotion();
createRoot(root).render(
  <ViewBoundary help={<LastResort />}>
    <App desk={desk} />
  </ViewBoundary>,
);
