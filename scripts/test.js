// `npm test`: see run-tests.js.
import { underNewNode } from './node-version.js';

underNewNode(() => import('./run-tests.js'));
