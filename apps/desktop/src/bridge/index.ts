import { installTrading } from './trading.ts';

// For the main window's page.
installTrading({ invoke: 'trading:command' });
