import { installTrading } from './trading.ts';

// For the pages that a remote engine host serves.
installTrading({ invoke: 'host-page:command', host: 'host-page:host' });
