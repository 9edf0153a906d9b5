// `npm start` and `npm run sandbox`: see open-desk.js.
import './node-version.js';

import('./open-desk.js');
