/*
 * Answers searches in the catalogue, each of which waits for prepare first; only the status is
 * given without waiting. Suggestions can also take in what the given accounts hold.
 */
import type { Answers } from './answers.ts';
import type { ShellServices } from './services.ts';

export function catalogueAnswers({ catalogue, holdingsCounts }: ShellServices) {
  const { search } = catalogue;
  return {
    'catalogue.status': () => catalogue.status(),
    'catalogue.suggest': async ({ accountIds, ...query }) => {
      // Stays undefined when no accounts are given, and the search then runs without counts.
      const held = accountIds && (await holdingsCounts.get(accountIds));
      await catalogue.prepare();
      if (!held) return search.suggest(query);
      const { counts, pending } = held;
      const suggestions = search.suggest({ ...query, held: counts });
      return pending ? { ...suggestions, pending } : suggestions;
    },
    'catalogue.skins': async (query) => {
      await catalogue.prepare();
      return search.skins(query);
    },
    'catalogue.collections': async () => {
      await catalogue.prepare();
      return search.collectionTiles();
    },
    'catalogue.accessories': async (query) => {
      await catalogue.prepare();
      return search.accessories(query);
    },
  } satisfies Answers;
}
