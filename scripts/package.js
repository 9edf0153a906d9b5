// `npm run package`: see make-package.js.
import { underNewNode } from './node-version.js';

underNewNode(() => import('./make-package.js'));
