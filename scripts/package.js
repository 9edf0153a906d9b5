// `npm run package`: see make-package.js.
import './node-version.js';

import('./make-package.js');
