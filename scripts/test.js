// `npm test`: see run-tests.js.
import './node-version.js';

import('./run-tests.js');
