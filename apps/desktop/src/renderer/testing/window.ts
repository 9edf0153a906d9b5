import { busyDesk } from './desks.ts';
import { StandIn } from './stand-in.ts';

// In the browser's console `standIn.fail('session.connect', 'Steam did not answer.')` and its
// neighbours show how the window takes it.
const standIn = new StandIn(busyDesk());
Object.assign(window, { trading: standIn, standIn });
