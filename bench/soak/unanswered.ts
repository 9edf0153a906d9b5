import type { WebFault } from '#sandbox/web/simulated-web.ts';

/** What a venue may do with a change while nobody hears of it, and how long that mostly lasts. */
export const UNANSWERED: readonly WebFault[] = ['silent', 'slow', 'late', 'cut', 'lost', 'overdue'];
export const UNANSWERED_MS = 90_000;
