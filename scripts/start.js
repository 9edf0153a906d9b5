// `npm start` and `npm run sandbox`: see open-desk.js.
import { underNewNode } from './node-version.js';

underNewNode(() => import('./open-desk.js'));
