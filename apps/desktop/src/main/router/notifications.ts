/*
 * Answers with the current notification state and records how far an account has been seen, both
 * through the notifications store.
 */
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function notificationAnswers(services: ShellServices) {
  return {
    'notifications.state': () => services.notifications.current(),
    'notifications.seen': ({ accountId, watermark }) =>
      services.notifications.markSeen(accountId, watermark),
  } satisfies Answers;
}
