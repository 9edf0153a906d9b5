import type { RefreshStatus } from '#shared/answers/refresh.ts';
import { NO_WALLET } from '#shared/answers/told-apart.ts';
import { describeSpent, HELD_SURFACE_WORDS } from './refresh-holds.ts';

/** Names what could not be read: "Steam did not answer about: listings, the wallet". */
export function describeUnread(rows: readonly RefreshStatus[]): string | null {
  const lacking = rows
    .flatMap(({ scopes }) => scopes)
    // Steam has answered that one: there is nothing to read.
    .filter(({ failed }) => failed && !failed.includes(NO_WALLET));
  const unasked = new Set(lacking.flatMap((scope) => describeSpent(scope) ?? []));
  const unread = new Set(
    lacking
      .filter((scope) => describeSpent(scope) === null)
      .flatMap(({ ref }) => HELD_SURFACE_WORDS[ref.surface] ?? []),
  );
  const ofCsfloat = [...unread].filter((words) => words.includes('CSFloat'));
  const ofSteam = [...unread].filter((words) => !words.includes('CSFloat'));
  const sentences = [
    ...(ofSteam.length > 0 ? [`Steam did not answer about: ${ofSteam.join(', ')}`] : []),
    ...(ofCsfloat.length > 0 ? [`CSFloat did not answer about: ${ofCsfloat.join(', ')}`] : []),
    ...unasked,
  ];
  return sentences.length === 0 ? null : sentences.join('; ');
}
